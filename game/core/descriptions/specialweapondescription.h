#pragma once

// Special weapons, and the effects that each has.

#include "engine/core/auras/kzauradescription.h"
#include "engine/fileio/kzrecord.h"
#include "game/core/descriptions/describedclass.h"
#include "engine/math/kzcolor.h"
#include "engine/utilities/kzstringpair.h"
#include "game/core/descriptions/towercontrollerdescription.h"

struct SpecialWeaponControllerDescription : KZSerializable {
    KZArray<KZStringPair> mEventMap;
    f32 mMaximumRange = 0.0f;
    TargetTypeFlags mTargetTypeFlags{};
    KZArray<KZOwned<KZAuraReference>> mWeaponAuras;
    f32 mWeaponDamage = 0.0f;

    // Returns the class of the component that is created for this description.
    const KZClassType* GetComponentClassType() const { return FindDescribedClass(*this); }

    KZ_RECORD(SpecialWeaponControllerDescription, KZSerializable, 1, 0xA0673C5C, mEventMap, mMaximumRange,
              mTargetTypeFlags, mWeaponAuras, mWeaponDamage)
};

struct TargetAlienControllerDescription : SpecialWeaponControllerDescription {
    f32 mTargetAuraRefreshRate = 0.0f;
    KZColor mTargetReticleColor;
    f32 mTargetReticleScreenSize = 0.0f;
    KZString mTargetReticleTexture;

    KZ_RECORD(TargetAlienControllerDescription, SpecialWeaponControllerDescription, 1, 0x01BE551F,
              mTargetAuraRefreshRate, mTargetReticleColor, mTargetReticleScreenSize, mTargetReticleTexture)
};

struct ResourceBlastControllerDescription : SpecialWeaponControllerDescription {
    i32 mBonusPerMob = 0;
    KZString mMobHitParticleEffect;
    i32 mResourceAmount = 0;

    KZ_RECORD(ResourceBlastControllerDescription, SpecialWeaponControllerDescription, 1, 0x3A7F6010,
              mBonusPerMob, mMobHitParticleEffect, mResourceAmount)
};

struct TeleportCoreControllerDescription : SpecialWeaponControllerDescription {
    KZString mTeleportParticleEffect;

    KZ_RECORD(TeleportCoreControllerDescription, SpecialWeaponControllerDescription, 1, 0x9D3053DA,
              mTeleportParticleEffect)
};

struct SpecialWeaponDescription : KZSerializable {
    KZString mTypeName;
    KZArray<KZOwned<SpecialWeaponControllerDescription>> mControllerDescriptions; // one for each effect
    KZArray<KZOwned<KZAuraReference>> mDefaultAuras;
    KZArray<KZStringPair> mEventMap;
    f32 mChargeTime = 0.0f;
    f32 mFiringTime = 0.0f;
    f32 mCoolDownTime = 0.0f;
    f32 mHitEffectDelayTime = 0.0f;
    bool mAllowRetargetingWhileFiring = false;

    KZString mNameStringTableId, mTypeStringTableId;
    KZString mDescriptionStringTableId, mLongDescriptionStringTableId;
    KZString mHudIcon;

    KZArray<KZString> mReticleTextures;
    f32 mReticleRadius = 0.0f;
    f32 mReticleHeight = 0.0f;
    f32 mFadeStartHeightRatio = 0.0f;
    f32 mEffectDistanceAboveTarget = 0.0f;
    f32 mLaserDistanceAboveTarget = 0.0f;
    f32 mFiringBeamTime = 0.0f;
    KZString mBeamTexture;
    f32 mBeamTextureCycleDistance = 0.0f;
    f32 mBeamVerticalOffsetSpeedMultiplier = 0.0f;
    f32 mBeamWidth = 0.0f;
    f32 mBeamIntensity = 0.0f;

    KZ_RECORD(SpecialWeaponDescription, KZSerializable, 2, 0xBA3C72AA, mAllowRetargetingWhileFiring,
              mBeamIntensity, mBeamTexture, mBeamTextureCycleDistance, mBeamVerticalOffsetSpeedMultiplier,
              mBeamWidth, mChargeTime, mControllerDescriptions, mCoolDownTime, mDefaultAuras,
              mDescriptionStringTableId, mEffectDistanceAboveTarget, mEventMap, mFadeStartHeightRatio,
              mFiringBeamTime, mFiringTime, mHitEffectDelayTime, mHudIcon, mLaserDistanceAboveTarget,
              mLongDescriptionStringTableId, mNameStringTableId, mReticleHeight, mReticleRadius,
              mReticleTextures, mTypeName, mTypeStringTableId)
};
