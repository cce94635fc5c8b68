#pragma once

// The looks of a game object: components that each own a drawable and submit it every frame that the object
// is visible.

#include "engine/core/kzcomponent.h"
#include "engine/graphics/kzdrawable.h"

class KZVisualComponent : public KZComponent {
    KZ_CLASS(KZVisualComponent, KZComponent)
};

// Any drawable, as it is. Whoever sets it places and updates it.
class KZDrawableVisualComponent : public KZVisualComponent {
public:
    ~KZDrawableVisualComponent() override;

    // The component owns it; the one before dies at the end of the frame.
    void SetDrawable(KZDrawable* drawable);
    KZDrawable* GetDrawable() const { return mDrawable; }

    bool Submit() override;

private:
    KZSafePtr<KZDrawable> mDrawable;

    KZ_CLASS(KZDrawableVisualComponent, KZVisualComponent)
};

// The object's model: stands where the object stands, is animated, and has the particle effects that its
// description attaches to bones.
class KZSimpleVisualComponent : public KZVisualComponent {
public:
    ~KZSimpleVisualComponent() override;

    // The component owns it. Effects attached to the object end; those of the new model begin.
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

// A model that also turns about its middle as the owner's parent transform says.
class KZGrannyVisualComponent : public KZSimpleVisualComponent {
public:
    void AsyncUpdate(f32 deltaTime) override;

    KZ_CLASS(KZGrannyVisualComponent, KZSimpleVisualComponent)
};
