#pragma once

// The flight, the look and the impact of one type of projectile.

#include "engine/core/auras/kzauradescription.h"
#include "engine/fileio/kzrecord.h"
#include "engine/utilities/kzstringpair.h"

struct ProjectileDescription : KZSerializable {
    KZString mProjectileTypeName;
    KZString mModelAssetName;
    bool mShowModel = false;
    KZString mAuraBoneAttachment; // has no effect
    KZString mMobTargetNodeName;
    KZArray<KZOwned<KZAuraReference>> mDefaultAuras;
    KZArray<KZStringPair> mEventMap;

    // The flight.
    f32 mMinFireAngle = 0.0f, mMaxFireAngle = 0.0f;
    f32 mMinFireSpeed = 0.0f, mMaxFireSpeed = 0.0f;
    f32 mMinFlightTime = 0.0f, mMaxFlightTime = 0.0f;
    f32 mMinSpinSpeed = 0.0f, mMaxSpinSpeed = 0.0f;
    f32 mLaunchStageTime = 0.0f;
    f32 mGravity = 0.0f;
    f32 mTurnRatePerSecond = 0.0f;
    bool mLockOnTarget = false;
    f32 mPositionTargetZOffset = 0.0f;

    // The impact.
    f32 mTargetDetonationRange = 0.0f;
    f32 mDamageRange = 0.0f;
    bool mDoesDamageToTarget = false;
    f32 mPreImpactDetonationDistance = 0.0f;
    f32 mPreImpactVelocityScale = 0.0f;
    KZString mPreImpactStreamerParticleName;
    u32 mPreImpactStreamerParticleCount = 0;
    f32 mPreImpactStreamerParticleSeparationDistance = 0.0f;
    KZString mStreamerImpactParticleName;

    // The arc of an aimed shot. Its time grows with the horizontal distance between the weapon's two ranges.
    static constexpr f32 cShortestFlightTime = 0.03f;
    f32 GetFlightTime(f32 distance, f32 minimumRange, f32 maximumRange) const;
    f32 GetVerticalLaunchSpeed(f32 rise, f32 flightTime) const;

    KZ_RECORD(ProjectileDescription, KZSerializable, 5, 0x3BC557D7, mAuraBoneAttachment, mDamageRange,
              mDefaultAuras, mDoesDamageToTarget, mEventMap, mGravity, mLaunchStageTime, mLockOnTarget,
              mMaxFireAngle, mMaxFireSpeed, mMaxFlightTime, mMaxSpinSpeed, mMinFireAngle, mMinFireSpeed,
              mMinFlightTime, mMinSpinSpeed, mMobTargetNodeName, mModelAssetName, mPositionTargetZOffset,
              mPreImpactDetonationDistance, mPreImpactStreamerParticleCount, mPreImpactStreamerParticleName,
              mPreImpactStreamerParticleSeparationDistance, mPreImpactVelocityScale, mProjectileTypeName,
              mShowModel, mStreamerImpactParticleName, mTargetDetonationRange, mTurnRatePerSecond)
};

// An aura that a projectile hands on to what it hits.
struct ProjectileAuraDamageInfo : KZSerializable {
    KZString mAuraName;
    f32 mStacks = 0.0f;
    f32 mShieldBonusDamage = 0.0f;
    f32 mShieldPenetrationPercentage = 0.0f;
    f32 mShieldEffectiveness = 0.0f;

    // A later version begins with the same members.
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

    KZ_CLASS(ProjectileAuraDamageInfo, KZSerializable)
};
