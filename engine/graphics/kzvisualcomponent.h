#pragma once

// Components that make a game object visible. Each owns a drawable and submits it in every frame in which the
// object is visible.

#include "engine/core/kzcomponent.h"
#include "engine/graphics/kzdrawable.h"

class KZVisualComponent : public KZComponent {
    KZ_CLASS(KZVisualComponent, KZComponent)
};

// Submits any drawable unchanged. The code that sets the drawable must place and update it.
class KZDrawableVisualComponent : public KZVisualComponent {
public:
    ~KZDrawableVisualComponent() override;

    // Takes ownership of the drawable. The previous one is deleted at the end of the frame.
    void SetDrawable(KZDrawable* drawable);
    KZDrawable* GetDrawable() const { return mDrawable; }

    bool Submit() override;

private:
    KZSafePtr<KZDrawable> mDrawable;

    KZ_CLASS(KZDrawableVisualComponent, KZVisualComponent)
};

// Shows the object's model. It keeps the model at the object's placement, animates it, and plays the particle
// effects that its description attaches to bones.
class KZSimpleVisualComponent : public KZVisualComponent {
public:
    ~KZSimpleVisualComponent() override;

    // Takes ownership of the model. The effects attached to the object are stopped, and those of the new
    // model are started.
    void SetModel(KZDrawable* model);
    KZDrawable* GetModel() const { return mModel; }

    void AsyncUpdate(f32 deltaTime) override;
    bool Submit() override;

protected:
    void UpdateModel(const KZPlacement& placement, f32 deltaTime);

private:
    KZSafePtr<KZDrawable> mModel;

    KZ_CLASS(KZSimpleVisualComponent, KZVisualComponent)
};

// A model that its owner may draw elsewhere than at its placement.
class KZGrannyVisualComponent : public KZSimpleVisualComponent {
public:
    void AsyncUpdate(f32 deltaTime) override;

    KZ_CLASS(KZGrannyVisualComponent, KZSimpleVisualComponent)
};
