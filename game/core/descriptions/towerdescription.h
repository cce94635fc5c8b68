/*
 * Declares the data records for towers and boost towers, and two small ones that point to a tower
 * by its type name. Each struct is plain data with a KZ_RECORD line that lists its own fields. A
 * TowerDescription owns its weapon descriptions and derives its damage, cycle time and range from
 * them on request, so no total can go stale when the weapons change.
 */
#pragma once

// Towers, boost towers, and which towers a player may build.

#include "engine/core/auras/kzauradescription.h"
#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"
#include "engine/utilities/kzstringpair.h"
#include "game/core/descriptions/towercontrollerdescription.h"

// TowerDescription carries the beam fields and the tracer fields side by side, whichever of these
// values is set.
KZ_ENUM(FiringBeamType, u8, None, InternalLaser, Tracers);

struct TowerDescription : KZSerializable {
    KZString mTowerTypeName;
    u16 mUpgrade = 0;
    f32 mCost = 0.0f;
    // Owned by this description. An entry can be null, so code that walks the list tests each one
    // before use, as the three totals below do.
    KZArray<KZOwned<TowerControllerDescription>> mControllerDescriptions; // one for each weapon
    KZArray<KZOwned<KZAuraReference>> mDefaultAuras;
    KZArray<KZStringPair> mEventMap;

    // What the build menu shows of the tower.
    KZString mNameStringTableId, mTypeStringTableId;
    KZString mDescriptionStringTableId, mLongDescriptionStringTableId;
    KZString mUIIcon, mUISummaryIcon, mUITypeIcon;
    u16 mSortValue = 0;

    // The model, its nodes and animations.
    KZString mModelAssetName;
    KZString mAuraBoneAttachment;
    KZString mYawAimNodeName, mPitchAimNodeName;
    // A list, so that a tower can name several fire points, while mFirePointHeight is one value
    // for the whole tower.
    KZArray<KZString> mFirePointNodeNameArray;
    f32 mFirePointHeight = 0.0f;
    KZString mMobTargetNodeName;
    KZString mAnimate_Deploy, mAnimate_Retract, mAnimate_Idle;
    KZString mAnimate_FireWeapon, mAnimate_ReloadWeapon;
    u32 mAnimate_ReloadWeaponPeriod = 0;

    // Aiming.
    f32 mAutoDetectionRange = 0.0f;
    f32 mYawRatePerSecond = 0.0f, mPitchRatePerSecond = 0.0f;
    f32 mPitchUpLimit = 0.0f, mPitchDownLimit = 0.0f;
    f32 mIdleSeekMinTargetLockOnTime = 0.0f, mIdleSeekMaxTargetLockOnTime = 0.0f;
    f32 mIdleSeekRotationRateScale = 0.0f;

    // The effects that are shown while it fires.
    FiringBeamType mFiringBeamType{};
    f32 mInternalBeamHeight = 0.0f;
    KZString mBeamTexture;
    f32 mBeamTextureCycleDistance = 0.0f;
    f32 mBeamVerticalOffsetSpeedMultiplier = 0.0f;
    f32 mBeamWidth = 0.0f;
    // The one number in this struct that does not start at 0.
    f32 mBeamIntensity = 1.0f;
    f32 mTracerSpeed = 0.0f;
    f32 mTracerMinDelayBetweenTracers = 0.0f, mTracerMaxDelayBetweenTracers = 0.0f;
    f32 mTracerMaxTargetOffsetXY = 0.0f, mTracerMaxTargetOffsetZ = 0.0f;

    // These cover all of the tower's weapons. The last two return -1 for a tower without any. They are computed at
    // each call, because a reload fills the same description again.
    f32 GetTotalDamagePerSecond() const;
    f32 GetAverageFiringCycleTime() const;
    // The longest range counts, not the average: weapons with ranges 10 and 25 give 25. The result
    // is also -1 if all entries are null.
    f32 GetMaxRange() const;

    // Names all the fields above, in alphabetical order instead of the order of declaration. The
    // macro sees only its arguments, so a new field is not part of the record until it is added
    // here too.
    KZ_RECORD(TowerDescription, KZSerializable, 5, 0xAAFFBE11, mAnimate_Deploy, mAnimate_FireWeapon,
              mAnimate_Idle, mAnimate_ReloadWeapon, mAnimate_ReloadWeaponPeriod, mAnimate_Retract,
              mAuraBoneAttachment, mAutoDetectionRange, mBeamIntensity, mBeamTexture,
              mBeamTextureCycleDistance, mBeamVerticalOffsetSpeedMultiplier, mBeamWidth,
              mControllerDescriptions, mCost, mDefaultAuras, mDescriptionStringTableId, mEventMap,
              mFirePointHeight, mFirePointNodeNameArray, mFiringBeamType, mIdleSeekMaxTargetLockOnTime,
              mIdleSeekMinTargetLockOnTime, mIdleSeekRotationRateScale, mInternalBeamHeight,
              mLongDescriptionStringTableId, mMobTargetNodeName, mModelAssetName, mNameStringTableId,
              mPitchAimNodeName, mPitchDownLimit, mPitchRatePerSecond, mPitchUpLimit, mSortValue,
              mTowerTypeName, mTracerMaxDelayBetweenTracers, mTracerMaxTargetOffsetXY,
              mTracerMaxTargetOffsetZ, mTracerMinDelayBetweenTracers, mTracerSpeed, mTypeStringTableId,
              mUIIcon, mUISummaryIcon, mUITypeIcon, mUpgrade, mYawAimNodeName, mYawRatePerSecond)
};

// An aura that a boost tower offers.
struct BoostAuraReference : KZAuraReference {
    // Separate from BoostTowerDescription::mCost, so each offered aura has an amount of its own.
    f32 mCost = 0.0f;

    // Only the added field is listed. The inherited ones belong to KZAuraReference, which is named
    // as the base.
    KZ_RECORD(BoostAuraReference, KZAuraReference, 0, 0x35DFDC83, mCost)
};

// Not derived from TowerDescription: it has no weapons and so no damage or range totals, and it
// cannot be passed where a TowerDescription is expected.
struct BoostTowerDescription : KZSerializable {
    KZString mTowerTypeName;
    f32 mCost = 0.0f;
    KZString mBlockAssetName;
    KZArray<KZOwned<BoostAuraReference>> mBoostAuras;
    KZArray<KZStringPair> mEventMap;

    KZString mNameStringTableId, mTypeStringTableId;
    KZString mDescriptionStringTableId, mLongDescriptionStringTableId;
    KZString mUIIcon, mUITypeIcon;
    u16 mSortValue = 0;

    KZ_RECORD(BoostTowerDescription, KZSerializable, 1, 0x2177007A, mBlockAssetName, mBoostAuras, mCost,
              mDescriptionStringTableId, mEventMap, mLongDescriptionStringTableId, mNameStringTableId,
              mSortValue, mTowerTypeName, mTypeStringTableId, mUIIcon, mUITypeIcon)
};

// Holds the type name alone, so a user has to find the matching description by comparing names.
struct SelectableTowerType : KZSerializable {
    KZString mTowerTypeName;

    KZ_RECORD(SelectableTowerType, KZSerializable, 0, 0x007C469E, mTowerTypeName)
};

struct TowerAvailabilityData : KZSerializable {
    // Signed, while TowerDescription::mUpgrade is a u16. Comparing the two widens the u16 to int,
    // so its value does not change.
    i32 mMaxUpgradeAvailable = 0;
    KZString mTowerTypeName;

    KZ_RECORD(TowerAvailabilityData, KZSerializable, 0, 0x8E3AC08B, mMaxUpgradeAvailable, mTowerTypeName)
};
