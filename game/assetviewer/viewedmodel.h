#pragma once

// The one model that the asset viewer shows at the origin, and the animation that it plays. It belongs to the
// Update job. A model that cannot be loaded is reported and leaves the scene empty; it never ends the program.

#include "engine/assets/kzassetreference.h"
#include "engine/utilities/kzstring.h"

class KZGameObject3D;
class KZGrannyDrawable;
class KZSerializedDataAsset;

class ViewedModel {
public:
    // Replaces the present model. An empty name loads nothing. Returns false if there is no model description of that name.
    // The present model then stays, unless a mod that is still being read has the new one.
    bool Load(const KZString& fileName);
    // Shows the model once it has loaded, with its first animation.
    void Update();

    // Returns null while no model is shown.
    KZGrannyDrawable* GetDrawable() const;
    // Returns an index that counts through all animation buckets of the description, or -1 for none.
    i32 GetCurrentAnimation() const { return mCurrentAnimation; }
    // An index out of range stops all animations and returns false.
    bool PlayAnimation(i32 index);
    void PlayNextAnimation();

private:
    bool RequestModel();
    void CreateObject();

    KZString mWantedName; // of a model that is still to be requested
    KZAssetReference<KZSerializedDataAsset> mModelAsset;
    KZSafePtr<KZGameObject3D> mModelObject;
    i32 mCurrentAnimation = -1;
};
