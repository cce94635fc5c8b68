#pragma once

// A model that can be placed: its levels of detail, animations, attached effects, and when it is visible.

#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"

struct KZModelInstanceLOD : KZSerializable {
    KZArray<KZString> mMaterialListName; // the material lists to choose from
    f32 mMinViewingDistance = 0.0f;
    KZString mModelFileName;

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
    KZString mEffectFileName;
    u8 mAlphaRef = 0, mAlphaRefShadows = 0;
    u8 mAlphaRefDepth = 254;
    u8 mShadowPass = 2;
    KZModelShadowPass mModelShadowPass{};

    KZVector3 mBoundingSphereOffset;
    f32 mBoundingSphereRadius = 0.0f, mBoundingSphereScale = 0.0f;
    f32 mMaxVisibleDistance = 0.0f, mFadeOutDistance = 0.0f;
    f32 mAnimationLODDistanceMin = 0.0f, mAnimationLODDistanceMax = 0.0f;

    KZ_RECORD(KZModelInstanceDescription, KZSerializable, 4, 0x747FCFCE, mAlphaRef, mAlphaRefDepth,
              mAlphaRefShadows, mAnimationLODDistanceMax, mAnimationLODDistanceMin,
              mAnimationSettingsFileNames, mAttachedEffects, mBoundingSphereOffset, mBoundingSphereRadius,
              mBoundingSphereScale, mEffectFileName, mFadeOutDistance, mMaxVisibleDistance, mModels,
              mModelShadowPass, mShadowPass)
};
