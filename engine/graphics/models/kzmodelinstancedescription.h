#pragma once

// A model that can be placed: its levels of detail, animations, attached effects, and when it is visible.
//
// Reading the record binds the assets that it names, which must be loaded by then. One that is missing is
// logged and left out. content/models.md shows a complete description.

#include "engine/assets/kzassetreference.h"
#include "engine/graphics/models/kzanimationsettings.h"
#include "engine/math/kzshapes.h"

#include <memory>

class KZGrannyModel;
class KZGrannyModelAsset;
struct KZMaterialListDescription;
struct KZModelRenderCache;
struct KZRayPickResult;
class KZSerializedDataAsset;

// An animation handle is an index that runs through all buckets of a description, starting at 0.
using KZAnimationHandle = i8;
constexpr KZAnimationHandle cNoAnimation = -1;

struct KZModelInstanceLOD : KZSerializable {
    KZArray<KZString> mMaterialListName; // the material lists to choose from
    f32 mMinViewingDistance = 0.0f;
    KZString mModelFileName;

    KZAssetReference<KZGrannyModelAsset> mModelAsset;
    KZArray<KZAssetReference<KZSerializedDataAsset>> mMaterialLists; // by material index

    // Both return null when the asset is missing.
    const KZGrannyModel* GetModel() const;
    const KZMaterialListDescription* GetMaterialList(u32 index) const;
    void LoadMaterialLists();
    void ReleaseMaterialLists() { mMaterialLists.clear(); }

    bool PostSerialize(KZSerializeContext*, bool) override {
        ValidateMembers();
        return true;
    }
    void ValidateMembers() const {
        KZ_ASSERT(mMinViewingDistance >= 0.0f, "The viewing distance ( %f ) can not be negative!",
                  static_cast<f64>(mMinViewingDistance));
    }

    KZ_RECORD(KZModelInstanceLOD, KZSerializable, 0, 0x8FA6B1D5, mMaterialListName, mMinViewingDistance,
              mModelFileName)
};

struct KZModelInstanceAttachedEffect : KZSerializable {
    KZString mBoneName;
    KZString mParticleEffectName;
    bool mUseStartTime = false;

    KZ_RECORD(KZModelInstanceAttachedEffect, KZSerializable, 0, 0x6BB9EF58, mBoneName, mParticleEffectName,
              mUseStartTime)
};

KZ_ENUM(KZModelShadowPass, u8, Shadows = 2);

struct KZModelInstanceDescription : KZSerializable {
    KZArray<KZModelInstanceLOD> mModels;
    KZArray<KZString> mAnimationSettingsFileNames;
    KZArray<KZModelInstanceAttachedEffect> mAttachedEffects;
    // This is empty for the standard shaders. The text "granny_shaders" in the name stands for the current
    // render mode's version.
    KZString mEffectFileName;
    u8 mAlphaRef = 0, mAlphaRefShadows = 0;
    u8 mAlphaRefDepth = 254;
    KZModelShadowPass mModelShadowPass{};

    KZVector3 mBoundingSphereOffset;
    f32 mBoundingSphereRadius = 0.0f; // 0 for the sphere around the model
    f32 mMaxVisibleDistance = 0.0f;   // 0 for no limit

    // Between these distances the model is posed ever more rarely, but only after KZGrannyDrawable::SetAnimationDetail,
    // which the game does not call.
    f32 mAnimationLODDistanceMin = 0.0f, mAnimationLODDistanceMax = 0.0f;

    // These are stored, but have no effect.
    f32 mBoundingSphereScale = 0.0f;
    f32 mFadeOutDistance = 0.0f;
    u8 mShadowPass = 2;

    // The levels of detail are ordered nearest first. GetLOD asserts and returns null for an invalid level.
    u32 GetLODCount() const { return static_cast<u32>(mLevelOrder.size()); }
    const KZModelInstanceLOD* GetLOD(u32 level) const;

    // These query the nearest level's model. Without one they return null, empty bounds, no names and no hit.
    const KZGrannyModel* GetFirstModel() const;
    KZSphere GetBoundingSphere() const;
    KZBoundingBox GetBoundingBox() const;
    void GetBoneNames(KZArray<KZString>* names) const;
    bool HitTest(KZRayPickResult& ray, bool precise = true) const;

    const KZArray<KZAnimationBucketSettings>& GetAnimationBuckets() const { return mAnimationBuckets; }
    u32 GetAnimationCount() const { return static_cast<u32>(mAnimations.size()); }
    // Asserts and returns null for an invalid handle.
    const KZAnimationSettings* GetAnimation(i32 handle) const;
    // Returns the asset that holds the animation; it is null when that is missing.
    const KZAssetReference<KZGrannyModelAsset>& GetAnimationAsset(u32 handle) const {
        return mAnimations[handle];
    }
    // Despite its name, returns the handle of the first animation of that name, or cNoAnimation.
    KZAnimationHandle GetAnimationBucketIndex(const KZString& animationName) const;
    // Uses the game's random stream, so call it only in the Update job. Asserts if the bucket is unknown.
    KZAnimationHandle ChooseAnimationFromBucket(const KZString& bucketName) const;

    // The version changes whenever the description or one of its models or animations is read again.
    u32 GetVersion() const;
    // Returns the render data that all drawables of this description share.
    KZModelRenderCache* GetRenderCache() const { return mRenderCache.get(); }
    void ReleaseAssets();

    bool PreSerialize(KZSerializeContext* context, bool isWriting) override;
    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

    KZ_RECORD(KZModelInstanceDescription, KZSerializable, 4, 0x747FCFCE, mAlphaRef, mAlphaRefDepth,
              mAlphaRefShadows, mAnimationLODDistanceMax, mAnimationLODDistanceMin,
              mAnimationSettingsFileNames, mAttachedEffects, mBoundingSphereOffset, mBoundingSphereRadius,
              mBoundingSphereScale, mEffectFileName, mFadeOutDistance, mMaxVisibleDistance, mModels,
              mModelShadowPass, mShadowPass)

private:
    void BindAnimations();

    KZArray<u32> mLevelOrder; // indices into mModels
    // This is mutable because the buckets keep a playback history even when the description is const.
    mutable KZArray<KZAnimationBucketSettings> mAnimationBuckets;
    KZArray<KZAnimationBucketSettings> mFormerBuckets;         // from before a reload, for their history
    KZArray<KZAssetReference<KZGrannyModelAsset>> mAnimations; // by handle
    std::shared_ptr<KZModelRenderCache> mRenderCache;
    u32 mVersionBase = 0;
};
