#pragma once

// The weapons of towers. The class of a description chooses the component that the tower makes for it.

#include "engine/core/auras/kzauradescription.h"
#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"
#include "game/core/descriptions/describedclass.h"
#include "engine/math/kzcolor.h"

// Which of the targets in range a weapon prefers. On an item, Default keeps the weapon's own mode.
KZ_ENUM(TargetingMode, u32, Default, CoreCarriers, MostCores, NearestToHousing, NearestToExit, Slowest,
        Fastest, Weakest, Strongest);
KZ_FLAGS(TargetTypeFlags, u32, Mobs = 0x1, PowerCores = 0x2, Towers = 0x4);

// The path that must be clear between a weapon and its target.
KZ_ENUM(LineOfSight, u32, Straight = 0, ProjectileArc = 3);

// The rhythm of a weapon. A cycle is one volley with its cool-down, or one shot of a weapon without volleys.
struct FiringCycle {
    u32 mVolleySize;
    f32 mFirePeriod, mCoolDown;

    f32 GetTime() const;
    // Returns 0 for a cycle that takes no time.
    f32 GetDamagePerSecond(f32 damagePerShot) const;
};

struct TowerControllerDescription : KZSerializable {
    f32 mMinimumRange = 0.0f, mMaximumRange = 0.0f;
    TargetingMode mTargetingMode{};
    bool mDoTargetLOS = false;
    LineOfSight mLOSImplementor{};
    f32 mHighValueTargetReviewPeriod = 0.0f;
    f32 mMinTargetLockonTime = 0.0f, mMinTargetFiringTime = 0.0f;
    bool mContinueFiringBetweenTargets = false;
    f32 mAreaOfContinuousFiring = 0.0f;

    f32 mWeaponDamage = 0.0f;
    u32 mWeaponVolleySize = 0;    // shots; 0 fires without a pause
    f32 mWeaponFirePeriod = 0.0f; // seconds between shots
    f32 mWeaponCoolDown = 0.0f;   // seconds after a volley
    KZArray<KZOwned<KZAuraReference>> mWeaponAuras;
    KZString mFireProjectileTypeName; // the ProjectileDescription that it fires

    // Returns the class of the component that is created for this description.
    const KZClassType* GetComponentClassType() const { return FindDescribedClass(*this); }
    // Includes the damage of the weapon's auras, as far as they are loaded.
    f32 GetDamagePerSecond() const;
    f32 GetFiringCycleTime() const;

    KZ_RECORD(TowerControllerDescription, KZSerializable, 5, 0x5B471976, mAreaOfContinuousFiring,
              mContinueFiringBetweenTargets, mDoTargetLOS, mFireProjectileTypeName,
              mHighValueTargetReviewPeriod, mLOSImplementor, mMaximumRange, mMinimumRange,
              mMinTargetFiringTime, mMinTargetLockonTime, mTargetingMode, mWeaponAuras, mWeaponCoolDown,
              mWeaponDamage, mWeaponFirePeriod, mWeaponVolleySize)
};

// Aims at one mob.
struct SingleTargetControllerDescription : TowerControllerDescription {
    KZ_RECORD(SingleTargetControllerDescription, TowerControllerDescription, 5, 0xAFDA4151)
};

struct ConeTargetControllerDescription : SingleTargetControllerDescription {
    f32 mAreaOfEffect = 0.0f;

    KZ_RECORD(ConeTargetControllerDescription, SingleTargetControllerDescription, 5, 0xC6DCCCB6,
              mAreaOfEffect)
};

struct WeaponProjectileControllerDescription : SingleTargetControllerDescription {
    f32 mDoomedTargetAimTime = 0.0f;
    f32 mTargetAimLeadTime = 0.0f;

    KZ_RECORD(WeaponProjectileControllerDescription, SingleTargetControllerDescription, 5, 0x230B9536,
              mDoomedTargetAimTime, mTargetAimLeadTime)
};

// An event that a hit may trigger, with the weight of a random choice.
struct TeslaLightningControllerSpecialMobHitEventData : KZSerializable {
    KZString mMobHitEventName;
    f32 mMobHitEventWeight = 0.0f;

    KZ_RECORD(TeslaLightningControllerSpecialMobHitEventData, KZSerializable, 0, 0x57D0EACB, mMobHitEventName,
              mMobHitEventWeight)
};

struct TeslaLightningControllerDescription : SingleTargetControllerDescription {
    u32 mMaxChainLinkCount = 0;
    f32 mMaxChainLinkLength = 0.0f;
    f32 mChainLinkDamageScale = 0.0f;

    f32 mFiringBeamDuration = 0.0f;
    KZColor mFiringBoltColor{0.25f, 0.25f, 1.0f, 1.0f};
    f32 mFiringBoltIntensity = 2.5f;
    f32 mFiringBoltRadius = 6.0f;
    f32 mFiringBoltLineSize = 1.0f;
    f32 mFiringBoltSizeFalloff = 0.4f;
    f32 mFiringBoltMinSegLength = 1.0f;
    f32 mFiringBoltMaxSegLength = 20.0f;
    f32 mFiringBoltBranchProbability = 0.4f;
    f32 mFiringBoltBranchScale = 0.75f;

    KZArray<KZOwned<TeslaLightningControllerSpecialMobHitEventData>> mSpecialMobHitEvents;
    f32 mSpecialMobHitEventPeriodTime = 0.0f;
    f32 mSpecialMobHitEventMinTime = 0.0f, mSpecialMobHitEventMaxTime = 0.0f;

    KZ_RECORD(TeslaLightningControllerDescription, SingleTargetControllerDescription, 5, 0xBB023837,
              mChainLinkDamageScale, mFiringBeamDuration, mFiringBoltBranchProbability,
              mFiringBoltBranchScale, mFiringBoltColor, mFiringBoltIntensity, mFiringBoltLineSize,
              mFiringBoltMaxSegLength, mFiringBoltMinSegLength, mFiringBoltRadius, mFiringBoltSizeFalloff,
              mMaxChainLinkCount, mMaxChainLinkLength, mSpecialMobHitEventMaxTime, mSpecialMobHitEventMinTime,
              mSpecialMobHitEventPeriodTime, mSpecialMobHitEvents)
};

// Acts on everything around the tower.
struct CircleTargetControllerDescription : TowerControllerDescription {
    bool mRequiresTargetsToFire = false;
    bool mRotateTowerWhileActive = false;

    KZ_RECORD(CircleTargetControllerDescription, TowerControllerDescription, 5, 0x00F57D0B,
              mRequiresTargetsToFire, mRotateTowerWhileActive)
};

struct ConcussionControllerDescription : CircleTargetControllerDescription {
    f32 mProjectileFirePeriod = 0.0f;

    KZ_RECORD(ConcussionControllerDescription, CircleTargetControllerDescription, 5, 0xACC14487,
              mProjectileFirePeriod)
};

struct TemporalControllerDescription : CircleTargetControllerDescription {
    bool mApplyWeaponFireTimePhaseShift = false; // has no effect
    f32 mFullWeaponDamageRange = 0.0f;
    f32 mPulseRadiusRate = 0.0f;

    KZ_RECORD(TemporalControllerDescription, CircleTargetControllerDescription, 5, 0xF04921AC,
              mApplyWeaponFireTimePhaseShift, mFullWeaponDamageRange, mPulseRadiusRate)
};
