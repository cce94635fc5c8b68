#pragma once

// An enemy. It appears, walks to a housing, takes power cores, carries them to its exit, and dies under fire.
// Health, speed and shields are properties of its aura bag.
//
// The world creates it, fills its network object and calls SetUpOnce. Everything here belongs to the Update
// job; parallel slices may call the const functions, and ComputeDamage as a dry run.

#include "engine/assets/kzassetreference.h"
#include "engine/core/kzgameobject3d.h"
#include "game/core/descriptions/mobdescription.h"
#include "game/core/descriptions/networkobjects.h"
#include "game/core/paths/pathmovementcontroller.h"

class Behavior;
class KZAura;
class KZDebugPrimitiveDrawable;
class KZGameCamera;
class KZGrannyAnimationController;
class KZSerializedDataAsset;
class PowerCore;

enum class MobState : u32 { Inactive, Walk, Run, Idle, Die, Stop, Appear };

// What towers rank their targets by. Times are seconds, or cNoPathTime.
struct MobTargetPriorityInfo {
    bool mIsDead = false;
    bool mCarriesCores = false;
    u16 mCoreCount = 0;
    f32 mTimeToHousing = cNoPathTime;
    f32 mTimeToExit = cNoPathTime;
    f32 mSpeed = 0.0f;
    f32 mHealth = 0.0f;
};

class Mob : public KZGameObject3D {
public:
    ~Mob() override;

    // Spawning. The first four come before SetUpOnce.

    MobNetworkObject& GetMobNetworkObject() { return mNetworkObject; }
    const MobNetworkObject& GetMobNetworkObject() const { return mNetworkObject; }
    void SetWaveId(u32 waveId) { mWaveId = waveId; }
    // Scales the default auras and sets the replicated health scale. The health itself needs ScaleHealth.
    void SetSpawnHealthScale(f32 scale);
    void SetupSubSpawns(const KZArray<KZString>& types, const KZArray<u32>& counts,
                        const KZArray<f32>& healthScales, MobAbility ability, f32 interval, f32 delay);
    bool InitializeMob(MobDescription* description);
    bool IsInitialized() const { return mInitialized; }
    // Announces that a mob of this kind is about to appear at the position.
    void TriggerPreSpawnEvent(const KZVector3& position);

    // State.

    const MobDescription* GetDescription() const { return mDescription; }
    PathMovementController* GetMovementController() const { return mMovementController; }
    MobState GetState() const { return mState; }
    void SetState(MobState state);
    // A dead mob stays until its animation has ended.
    bool IsDead() const { return mDead; }
    bool IsDespawned() const { return mDespawned; }
    bool IsHeadingToExit() const { return mHeadingToExit; }
    u32 GetWaveId() const { return mWaveId; }
    // The player whose damage last reached the mob, or 0.
    u32 GetLastAttacker() const { return mLastAttacker; }
    // Update gathers these figures once a frame, so that a tower finds them all in one place.
    const MobTargetPriorityInfo& GetTargetPriorityInfo() const { return mTargetPriorityInfo; }
    const KZArray<KZSafePtr<PowerCore>>& GetCarriedCores() const { return mCarriedCores; }
    // The rewards of the mobs that it has yet to release periodically.
    f32 GetRemainingPeriodicSubSpawnScore() const;

    // Health.

    f32 GetBaseHealth() const;
    void SetBaseHealth(f32 health);
    f32 GetMaximumHealth() const { return mMaximumHealth; }
    // Multiplies the health and its maximum.
    void ScaleHealth(f32 factor);
    f32 GetShieldTotal() const;
    // The damage that the hit leaves for the health. In a dry run the shields lose nothing.
    f32 ComputeDamage(const KZMessageData_MobDamaged& hit, bool isDryRun);
    void TakeDamage(f32 amount);
    void Heal(f32 percentage);
    void DrawHealthBar(KZGameCamera* camera, KZDebugPrimitiveDrawable* primitives);

    KZNetworkObject* GetNetworkObject() override { return &mNetworkObject; }
    void OnNetworkObjectRegistered() override { mNetworkObject.SetOwner(this); }
    // The first call builds the mob from its network object. A mob that cannot be built deletes itself.
    void SetUpOnce(u32 changedMembers) override;
    void HandleMessage(KZMessage* message) override;
    void Reset() override;
    void AnimationTextEvent(const KZString& text) override;
    void FixedUpdate(f32 deltaTime) override;
    bool IsFixedUpdateIndependent() const override;
    void PrefetchUpdate(u32 depth) const override;
    void PrefetchModel() const;
    void Update(f32 deltaTime) override;
    bool HasIndependentUpdate() const override { return true; }
    void SetPosition(const KZVector3& position) override;
    i32 GetEffectBoneIndex() override;
    KZGrannyDrawable* GetModelInstance() override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    friend class MobSystem;

    enum SubSpawnMode : u32 { cSpawnPeriodically = 1, cSpawnOnDeath = 2 };
    // A shield while a hit is being worked out.
    struct Shield {
        KZAura* mAura;
        f32 mStrength;
    };

    // Defined in mob.cpp.
    bool Build(MobDescription* description, bool isRestoring);
    bool CreateControllers();
    void StackAuras(const KZArray<KZOwned<KZAuraReference>>& auras, const KZGameObject& target);
    KZGrannyAnimationController* GetAnimationController() const;
    f32 PlayAnimation(const KZString& name);
    void FollowSpeed(f32 speed);
    void ChooseDestination();
    void Die();
    void Despawn();
    void PostDeathEffect();
    void TriggerEventMapEvent(const KZString& name, f32 delay);

    // Defined in mobhealth.cpp.
    KZArray<KZAura*> GetShields() const;
    f32 AbsorbByShields(f32 amount, KZArray<Shield>* shields, bool isDryRun) const;
    void HandleHealthMessage(KZMessage* message);

    // Defined in mobcargo.cpp.
    bool CanTakeCore() const;
    KZArray<PowerCore*> FindCoresToPickUp() const;
    void PickUpNearbyCores();
    void RequestCoreCapture(const PowerCore* core);
    void CapturePowerCore(PowerCore* core);
    void ReleasePowerCores();
    void OnReachedCoreHousing(const KZString& housingName);
    void OnArrivedAtDestination(const KZString& destination);
    void HandleCoreMessage(KZMessage* message);
    void UpdateSubSpawns(f32 deltaTime);
    void TriggerSubSpawns(SubSpawnMode mode);
    void SpawnSubMob(const MobSubSpawnInfo& info, bool isOnDeath);

    // Defined in mobrecord.cpp.
    bool SerializeBehaviors(KZSerializeContext* context, KZStream* stream, bool isWriting);
    bool SerializeAnimation(KZSerializeContext* context, KZStream* stream, bool isWriting);
    void FinishReading(MobState savedState);

    // What every step reads stands together, up to mNetworkObject.
    bool mInitialized = false;
    bool mDead = false;
    bool mDespawned = false;
    bool mIsDeathShown = false; // The animation has begun, and has called for its effects.
    bool mHeadingToExit = false;
    bool mIsGlass = false;
    u32 mPartitionIndex = 0; // where the mob system last listed it
    MobTargetPriorityInfo mTargetPriorityInfo;
    KZArray<KZSafePtr<PowerCore>> mCarriedCores;
    KZSafePtr<MobDescription> mDescription;
    PathMovementController* mMovementController = nullptr;

    MobState mRequestedState = MobState::Inactive; // applied in the next fixed step
    MobState mState = MobState::Inactive;
    f32 mStateTime = 0.0f;
    f32 mAppearLength = 0.0f, mDeathLength = 0.0f; // of the animations, in seconds
    f32 mAnimatedSpeed = -1.0f;                    // that the animation has been set to; negative for none
    f32 mDecayTimer = 0.0f;                        // while positive it counts down to the mob's death

    u32 mSubSpawnMode = 0;
    f32 mSubSpawnDelayTimer = 0.0f;
    f32 mSubSpawnIntervalTimer = 0.0f;
    f32 mSubSpawnInterval = 10.0f;
    KZArray<MobSubSpawnInfo> mOnDeathSubSpawns, mPeriodicSubSpawns;

    MobNetworkObject mNetworkObject;
    KZArray<Behavior*> mBehaviors;
    KZAssetReference<KZSerializedDataAsset> mModelAsset;
    KZSafePtr<KZGrannyDrawable> mDrawable;
    i32 mAnimation = -1; // the handle of the one playing
    i32 mWalkAnimation = -1, mRunAnimation = -1;

    u32 mWaveId = 0;
    f32 mMaximumHealth = 0.0f;
    f32 mHealthMultiplier = 1.0f; // what the items made of the description's health
    f32 mSpawnHealthScale = 1.0f;
    u32 mLastAttacker = 0;
    KZString mHousingName; // of the housing last reached

    KZ_CLASS(Mob, KZGameObject3D)
};
