#pragma once

// The game object that stands on a pad and fights: one tower type at one level. It deploys, lets its
// controllers choose targets and fire, and stows and retracts when it is sold or upgraded. An upgrade is a new
// Tower on the same pad. The tower itself owns the turret and everything that a shot looks and sounds like.
//
// TowerSystem creates towers. AsyncUpdate runs in parallel with other towers', after all other objects have
// been posed; it writes only the tower and its controllers. Everything else belongs to the Update job.

#include "engine/assets/kzassetreference.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/math/kzrandom.h"
#include "engine/math/kzshapes.h"
#include "engine/messages/kzeffectpayloads.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/towers/towertracer.h"
#include "game/core/weapons/loopingeffectscontroller.h"

class BeamDrawable;
class BuildableBlock;
class KZDebugPrimitiveDrawable;
class KZGrannyAnimationController;
class KZSerializedDataAsset;
class TowerController;

enum class TowerState : u8 { Inactive, Deploying, Deployed, Suspended, Stowing, Retracting };

// The loop that an animation event belongs to. The value travels as mID of the result sink.
enum class TowerEventKind : i32 { Default = -1, MobHit = 1, Idle = 2, ShieldHit = 3 };

class Tower : public KZGameObject3D {
public:
    using DebugBoxes = KZArray<KZBoundingBox>;

    Tower();
    ~Tower() override;

    // Whether the description has what a tower needs. If not, the log says what is missing.
    static bool IsComplete(const TowerDescription& description);
    using KZGameObject3D::Initialize;
    bool Initialize(TowerDescription* description, bool isRestoring = false);
    TowerDescription* GetTowerDescription() const { return mTowerDescription; }
    // Returns null for an index out of range.
    TowerController* GetController(u32 index) const;
    void SetWorldPosition(const KZVector3& position);

    TowerState GetState() const { return mState; }
    bool IsDeployed() const { return mState == TowerState::Deployed; }
    // True from the moment of a sale or upgrade. Such a tower refuses another one.
    bool IsRetracting() const { return mControllersStopped; }
    void RequestDeploy();
    bool Upgrade(TowerDescription* next, BuildableBlock* block);
    bool Sell(BuildableBlock* block, bool sellBoostTower);
    void BeginRetract();
    void StopControllers();

    // These three functions are forwarded to every controller.
    void AddTargetFlags(TargetTypeFlags flags);
    void RemoveTargetFlags(TargetTypeFlags flags);
    void SetTargetPriority(TargetingMode mode);

    // Queues the beam, tracers and lightning of this frame.
    void DrawFiringBeam(KZDebugPrimitiveDrawable* drawable);

    // Whether every weapon of the description has a free line or arc between the points. Towers are obstacles up to the
    // height above their base. The shooter is none, and neither is the boost tower that carries it. It is a tower, the pad
    // on which one may be built, or null. Thread-safe while nothing changes the world.
    static bool IsPosInLOS(const TowerDescription* description, const KZVector3& from, f32 height,
                           const KZVector3& to, const KZGameObject3D* shooter = nullptr,
                           DebugBoxes* debugBoxes = nullptr);
    // Whether a tower at the base position would be in the way.
    static bool IsShotBlockedByPreview(const KZVector3& from, f32 height, const KZVector3& to,
                                       const KZVector3& basePosition);

    // For the controllers: targets and aiming.
    void OnTargetChanged(KZGameObject3D* target);
    KZGameObject3D* GetTarget() const { return mTarget; }
    bool IsAimedAt(const KZGameObject3D* target) const;
    bool IsSuppressed();
    // Starts to load what a test of the present target reads, since a weapon mostly chooses it again. Call it with
    // the depths 0, 1 and 2, and do other work between the calls.
    void PrefetchSight(u32 depth);
    bool IsTargetInLOS(KZGameObject3D* target);
    bool IsBlockedAhead(f32 distance);
    bool IsInPitchRange(const KZGameObject3D* target) const;
    bool IsInFiringArc(const KZGameObject3D* target, f32 cosineLimit) const;
    void SetLeadAngle(f32 radians);
    void SetLeadTime(f32 seconds);
    bool LeadsByTime() const { return mLeadByTime; }
    void SetFixedAimPoint(const KZVector3& point, bool enabled);
    void SetFreeSpin(bool spin) { mFreeSpin = spin; }
    void SetFullSpin(bool spin) { mFullSpin = spin; }
    // Where the turret points, in radians clockwise from the world's +Y.
    f32 GetHeading() const;

    // For the controllers: shots.
    KZVector3 GetFirePointPosition() const;
    u32 GetFirePointIndex() const { return mFirePointIndex; }
    // Returns 1 when the following call will wrap around, else 0.
    u32 NextFirePoint();
    void ResetFirePoint() { mFirePointIndex = 0; }
    // False while the idle animation finishes its cycle.
    bool GetIsOkToFireWeapon();
    void PlayFireAnimation(bool continuous);
    void StopFiring();
    void OnTargetHit(KZGameObject3D* target, std::string_view eventName = "event_mobhit");
    void OnLoopingHit(KZGameObject3D* target, const KZVector3& offset = {});
    void HandleAnimationEvent(std::string_view text, RuntimeHandle object,
                              TowerEventKind kind = TowerEventKind::Default, const KZVector3& offset = {});
    LoopingEffectsController& GetHitLoop() { return mHitLoop; }
    // Returns a number from 0 to 1. It comes from the tower's own random stream, so that the game does not depend on
    // the number of threads.
    f32 NextRandomFraction();

    void HandleMessage(KZMessage* message) override;
    void Reset() override;
    bool WantsPoseOverride() override;
    void OverridePose(f32 elapsedSeconds) override;
    void AnimationTextEvent(const KZString& text) override;
    void Update(f32 deltaTime) override;
    // It reads only its pad, which has been updated before.
    bool HasIndependentUpdate() const override { return true; }
    bool IsFixedUpdateIndependent() const override;
    void PrefetchUpdate(u32 depth) const override;
    void AsyncUpdate(f32 deltaTime) override;
    KZAsyncPhase GetAsyncPhase() const override { return KZAsyncPhase::Second; }
    i32 GetEffectBoneIndex() override;
    KZGrannyDrawable* GetModelInstance() override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

private:
    // Defined in tower.cpp.
    void CreateModel();
    void ShowOwnersColors();
    void CreateBeam();
    void CreateControllers();
    void EnableControllers(bool enabled);
    void SetState(TowerState state);
    void OnDeployed();
    void UpdateState(f32 seconds);
    void CompleteRetraction();

    // Defined in towerrecord.cpp.
    bool SerializeDescriptions(KZSerializeContext* context, KZStream* stream, bool isWriting);
    bool SerializeState(KZSerializeContext* context, KZStream* stream, bool isWriting);

    // Defined in toweraim.cpp.
    bool HasTurret() const { return mYawBone >= 0 || mPitchBone >= 0; }
    KZMatrix44 GetBoneWorldTransform(i32 bone) const;
    KZVector3 GetTargetBonePosition() const;
    void Spin(f32 seconds);
    void Stow(f32 seconds);
    void Aim(f32 seconds);
    void SeekIdly(f32 seconds);
    bool AimAt(const KZVector3& goal, f32 seconds, f32 tolerance);
    // These return the angle that was missing.
    f32 TurnYaw(const KZVector3& goal, f32 step);
    f32 TurnPitch(const KZVector3& goal, f32 step);
    bool IsPointInFiringArc(const KZVector3& point, f32 cosineLimit) const;
    void ComputeAimLimits();
    void CaptureRestAimPoint();
    void DrawIdleLockOnTime();

    // Defined in towersight.cpp.
    bool CanSee(const KZVector3& point);

    // Defined in toweranimation.cpp.
    KZGrannyAnimationController* GetAnimationController() const;
    i8 FindAnimation(const KZString& name) const;
    bool IsPlaying(i8 animation) const;
    void PlayAnimation(i8 animation);
    void UpdateFireAnimation(f32 seconds);
    void CheckFireAnimationEnd();
    void UpdateIdle(f32 seconds);
    void EndIdle();

    // Defined in towereffects.cpp.
    LoopingEffectsController* GetLoop(TowerEventKind kind);
    KZMessageData_MsgResults* GetResults(TowerEventKind kind);
    void OnSoundPlayed(u64 sound, const KZMessageData_MsgResults& results);
    void OnParticleSpawned(KZTypedClass* instance, const KZMessageData_MsgResults& results);
    bool PiercesShields();
    KZVector3 GetBeamEndPoint(const KZVector3& from, const KZVector3& to);
    void RequestTracerBurst();
    void UpdateTracers(f32 seconds);
    void StartTracerBurst(f32 seconds);
    void UpdateBeam();
    void DrawLaser();
    void DrawTracers();

    KZSafePtr<TowerDescription> mTowerDescription;
    KZSafePtr<TowerDescription> mUpgradeDescription; // The successor, during an upgrade.
    KZSafePtr<BuildableBlock> mRetractBlock;         // The pad that a sale or upgrade frees.
    KZArray<KZSafePtr<TowerController>> mControllers;
    KZAssetReference<KZSerializedDataAsset> mModelAsset;
    KZSafePtr<KZGrannyDrawable> mDrawable;

    TowerState mState = TowerState::Inactive;
    TowerState mPendingState = TowerState::Inactive; // It is entered as soon as no animation is in the way.
    f32 mStateTime = 0.0f;
    bool mControllersStopped = false;
    bool mSellBoostTower = false;

    // The turret.
    i32 mYawBone = -1, mPitchBone = -1;
    f32 mYawAngle = 0.0f, mPitchAngle = 0.0f;
    bool mAimOnTarget = false;
    bool mFreeSpin = false; // It spins instead of aiming.
    bool mFullSpin = false;
    f32 mSpinRate = 0.0f;
    f32 mMaxFiringArc = 0.0f;
    f32 mCosHalfFiringArc = 0.0f;
    f32 mSinPitchUpLimit = 0.0f, mSinPitchDownLimit = 0.0f; // Both include half the firing arc.
    KZVector3 mRestAimPoint;
    KZVector3 mIdleAimPoint;
    f32 mIdleLockOnTime = 0.0f;

    // The target, and how far the turret aims ahead of it.
    KZSafePtr<KZGameObject3D> mTarget;
    bool mTargetInLOS = false; // Only checkpoints hold it, so it is computed when one is written.
    i32 mTargetBone = -1;
    KZVector3 mTargetPosition;
    bool mLeadByAngle = false, mLeadByTime = false, mUseFixedAimPoint = false;
    f32 mLeadAngle = 0.0f, mLeadAngleTangent = 0.0f;
    f32 mLeadTime = 0.0f;
    KZVector3 mFixedAimPoint;

    // Animations, each -1 while it is not playing.
    i8 mStateAnimation = -1; // Deploying or retracting.
    i8 mFireAnimation = -1;
    i8 mReloadAnimation = -1;
    i8 mIdleAnimation = -1;
    i32 mLastAnimation = -1;
    f32 mFireAnimationDuration = 0.0f, mFireAnimationRate = 0.0f;
    bool mFiring = false;
    bool mContinuousFire = false;
    bool mFireAnimationPlaying = false; // The fire or reload animation has not been seen to end.
    bool mFireLooping = false;
    f32 mFireTime = 0.0f, mIdleTime = 0.0f;

    // Effects. Replies arrive after the parallel slice that asked for them, so each kind of effect has its own result
    // record.
    KZArray<i32> mFirePointBones;
    u32 mFirePointIndex = 0;
    LoopingEffectsController mIdleLoop, mFireLoop, mHitLoop;
    KZMessageData_MsgResults mLoopResults, mResults, mIdleResults, mShieldLoopResults;
    KZArray<TowerTracer> mTracers;
    bool mTracersFiring = false, mTracerBurstRequested = false;
    f32 mTracerDelay = 0.0f;
    KZVector3 mTracerTargetPoint;
    KZSafePtr<BeamDrawable> mBeamDrawable;
    DebugBoxes mLOSDebugBoxes;

    KZRandom mRandom{0};

    KZ_CLASS(Tower, KZGameObject3D)
};
