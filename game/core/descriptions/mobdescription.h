/*
 * Describes mobs and power cores as data without methods of their own, so the code that reads the
 * values has to enforce their ranges. Models, icons and texts are referred to by name, while
 * behaviors and auras are records that the mob owns. MobSubSpawnInfo names a mob instead of
 * holding its description.
 */
#pragma once

// Mobs and power cores.

#include "engine/core/auras/kzauradescription.h"
#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/utilities/kzstringpair.h"
#include "game/core/descriptions/behaviordescription.h"

// GameMusicSettings has a pair of intensities for each of these three strengths, so a new strength
// needs a look there too. Normal has the value 0 and is what an unset mStrength means.
KZ_ENUM(MobStrength, u8, Normal, Strong, Boss);

struct MobDescription : KZSerializable {
    KZString mMobName;
    MobStrength mStrength{};
    MobAbility mAbility{}; // has no effect; that of the event which brings the mob counts
    f32 mHealth = 0.0f;
    f32 mSpeed = 0.0f;
    // An unsigned 16-bit number, so it holds 0 to 65535, and a mob has a capacity of 0 unless its
    // data says otherwise.
    u16 mCoreCapacity = 0;
    f32 mReward = 0.0f;
    f32 mDifficultyFudgeFactor = 0.0f; // has no effect
    f32 mCollisionRadius = 0.0f;
    bool mIsDropPod = false;
    bool mIsImmobile = false;
    bool mIgnoreNonBoostTowers = false; // has no effect
    KZArray<KZOwned<BehaviorDescription>> mBehaviorDescriptions;
    KZArray<KZOwned<KZAuraReference>> mDefaultAuras;
    KZArray<KZOwned<KZAuraReference>> mOnDeathAuras;
    // An array of pairs, so a name may occur more than once. With the entries Die=A and Die=B,
    // ForEachMappedEvent calls its function for A and then for B. With only Die and an empty value
    // it calls nothing but still returns true.
    KZArray<KZStringPair> mEventMap;

    KZString mNameStringTableId;
    KZString mDescriptionStringTableId, mLongDescriptionStringTableId;
    KZString mMobInfoIconAssetName, mReconIconAssetName;

    KZString mModelAssetName;
    KZString mAuraBoneAttachment;
    KZString mAnimate_Appear, mAnimate_Idle, mAnimate_Walk, mAnimate_Run, mAnimate_Die;
    f32 mDecayTime = 0.0f; // has no effect
    KZString mMobSpawnParticleEffect;
    f32 mMobSpawnParticleEffectHeightOffset = 0.0f;
    f32 mHealthBarOffsetFromDefault = 0.0f;
    f32 mShadowRadius = 0.0f; // has no effect
    f32 mShieldImpactRadius = 0.0f;

    KZ_RECORD(MobDescription, KZSerializable, 7, 0x5A955290, mAbility, mAnimate_Appear, mAnimate_Die,
              mAnimate_Idle, mAnimate_Run, mAnimate_Walk, mAuraBoneAttachment, mBehaviorDescriptions,
              mCollisionRadius, mCoreCapacity, mDecayTime, mDefaultAuras, mDescriptionStringTableId,
              mDifficultyFudgeFactor, mEventMap, mHealth, mHealthBarOffsetFromDefault, mIgnoreNonBoostTowers,
              mIsDropPod, mIsImmobile, mLongDescriptionStringTableId, mMobInfoIconAssetName, mMobName,
              mMobSpawnParticleEffect, mMobSpawnParticleEffectHeightOffset, mModelAssetName,
              mNameStringTableId, mOnDeathAuras, mReconIconAssetName, mReward, mShadowRadius,
              mShieldImpactRadius, mSpeed, mStrength)
};

// A mob that another one has yet to release.
struct MobSubSpawnInfo : KZSerializable {
    KZString mMobName;
    // Starts at 0 and not at a neutral 1, so code that creates an entry must set it.
    f32 mHealthScale = 0.0f;

    KZ_PLAIN_RECORD(MobSubSpawnInfo, KZSerializable, 1, mMobName, mHealthScale)
};

struct PowerCoreDescription : KZSerializable {
    KZString mDescriptionStringTableId;
    // Has the same type as MobDescription::mEventMap, so ForEachMappedEvent handles both, with the
    // same rules for repeated names and empty values.
    KZArray<KZStringPair> mEventMap;
    KZString mLongDescriptionStringTableId;
    KZString mModelAssetName;
    f32 mPathVerticalOffset = 0.0f;
    KZString mPowerCoreName;
    f32 mSpeed = 0.0f;

    KZ_RECORD(PowerCoreDescription, KZSerializable, 0, 0x48187AF8, mDescriptionStringTableId, mEventMap,
              mLongDescriptionStringTableId, mModelAssetName, mPathVerticalOffset, mPowerCoreName, mSpeed)
};
