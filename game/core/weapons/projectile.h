#pragma once

// A shot in flight. It carries the damage and auras of the weapon that fired it, and on detonation hands them
// to its target and to every other mob within its damage range.
//
// There are three kinds of flight: lock-on, which homes in on the target; aimed, a ballistic arc to a point;
// and free, a random toss. Controllers pool their projectiles, so one object flies many times. A projectile
// whose controller is gone deletes itself when it has landed. Update job only.

#include "engine/assets/kzassetreference.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kztowerpayloads.h"
#include "game/core/descriptions/projectiledescription.h"
#include "game/core/weapons/loopingeffectscontroller.h"

class KZSerializedDataAsset;
class Mob;
class Tower;
class TowerController;

class Projectile : public KZGameObject3D {
public:
    Projectile();
    ~Projectile() override;

    using KZGameObject3D::Initialize;
    bool Initialize(ProjectileDescription* description);
    ProjectileDescription* GetDescription() const { return mDescription; }
    bool IsLockOn() const { return mDescription && mDescription->mLockOnTarget; }
    bool DoesDamageToTarget() const { return mDescription && mDescription->mDoesDamageToTarget; }
    // Returns -1 without a description.
    f32 GetFlightTimeEstimate() const;

    // The controller sets these before each launch. A target that is not a mob is treated as none.
    void SetOwners(Tower* tower, TowerController* controller);
    void SetTarget(KZGameObject3D* target);
    void SetHeading(f32 radians) { mHeading = radians; }
    // The flight time of an aimed shot grows from the first distance to the second.
    void SetRange(f32 minimum, f32 maximum);
    // Makes the flight an aimed one.
    void AimAt(const KZVector3& position);
    // Forgets the auras of the last shot. Only the projectile's own ones remain.
    void ClearAuraDamageInfos();
    bool PrepareForLaunch();

    Mob* GetTarget() const;
    bool IsPooled() const { return mPhase == Phase::Pooled; }
    bool IsInFlight() const { return mPhase == Phase::Flying; }
    bool HasDetonated() const { return mPhase == Phase::Fading; }

    void TextEvent(std::string_view name, RuntimeHandle object, const KZVector3& offset = {});

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void Reset() override;
    void FixedUpdate(f32 deltaTime) override;
    void Update(f32 deltaTime) override;
    bool HasIndependentUpdate() const override { return true; }
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    enum class Phase : u8 { Pooled, Fired, Flying, Fading };

    void SetPhase(Phase phase);
    void ShowFlight();
    void EndEffects();
    void Detonate();
    void Impact();
    void PlayHitEffects(Mob* mob);
    void DeliverDamage(Mob* mob);
    void Reclaim();
    void CaptureAura(KZMessage* message);
    void KeepLoopingEffect(const KZMessage& message);
    void ResumeAfterLoad();
    bool SerializeFlight(KZSerializeContext* context, KZStream* stream, bool isWriting);

    // Defined in projectileflight.cpp.
    void Launch();
    void LaunchLockOn();
    void LaunchAimed();
    void LaunchFree();
    void UpdateFlight(f32 deltaTime);
    void StepLockOn(f32 deltaTime);
    void StepHoming(f32 deltaTime);
    void StepAimed(f32 deltaTime);
    void StepFree(f32 deltaTime);
    void SteerToTarget(f32 deltaTime);
    void MeasureBoneHeight();
    void Place(const KZVector3& position, const KZVector3& direction);
    bool IsPreImpactDue() const;
    void DetonatePreImpact();
    void SpawnPreImpactStreamers();

    KZSafePtr<ProjectileDescription> mDescription;
    KZAssetReference<KZSerializedDataAsset> mModelAsset;
    KZSafePtr<KZGrannyDrawable> mDrawable;
    KZSafePtr<Tower> mFiringTower;
    KZSafePtr<TowerController> mPoolOwner;
    LoopingEffectsController mLoopingEffects;
    KZMessageData_MsgResults mResults;

    Phase mPhase = Phase::Pooled;
    u32 mLaunchCountdown = 0;
    u32 mFadingFrames = 0; // Updates to wait for the effects of the detonation, which arrive late.
    u32 mStep = 0;         // the latest fixed step, in which it may move several times, and where that began
    KZPlacement mStepStart;
    bool mJustLoaded = false;

    KZSafePtr<Mob> mTarget;
    KZVector3 mTargetPosition;
    KZMessageData_SetProjectileInfo mDamage;
    KZArray<ProjectileAuraDamageInfo> mAuraDamageInfos;

    // All flights.
    f32 mElapsed = 0.0f;
    f32 mTimeRemaining = 0.0f;
    f32 mHeading = 0.0f; // Clockwise from +Y.
    f32 mPitch = 0.0f;
    KZVector3 mFlightVelocity;
    KZVector3 mDirection; // Aimed: the horizontal direction. Lock-on: the model's Y axis.

    // Lock-on flights.
    f32 mTurnRate = 0.0f;
    f32 mSpeed = 0.0f;
    f32 mLastDistance = 0.0f;
    bool mArmed = false; // It has been close to the aim point, and detonates when the distance grows.
    i32 mBoneIndex = -1;
    f32 mBoneHeight = 0.0f;

    // Aimed flights.
    bool mAimed = false;
    bool mPreImpactDone = false;
    f32 mMinimumRange = 0.0f, mMaximumRange = 0.0f;
    f32 mHorizontalSpeed = 0.0f, mVerticalSpeed = 0.0f;
    f32 mHorizontalDistance = 0.0f, mHorizontalTravelled = 0.0f;
    f32 mVelocityScale = 1.0f;
    KZArray<KZVector3> mStreamerPoints;

    // Free flights.
    KZVector3 mSpinAxis;
    f32 mSpinSpeed = 0.0f, mSpinAngle = 0.0f;

    KZ_CLASS(Projectile, KZGameObject3D)
};
