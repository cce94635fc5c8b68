#pragma once

// One weapon of a tower. This base class runs the cycle of acquiring, aiming, firing and cooling down, keeps
// the lists of candidates, and applies the weapon's damage and auras. Subclasses decide how a target is chosen
// and what a shot does; the base class alone never finds a target.
//
// AsyncUpdate runs in the tower's parallel slice. It reads mobs and cores, and reaches them only by message.

#include "engine/core/kzcomponent.h"
#include "engine/math/kzvector.h"
#include "game/core/descriptions/towercontrollerdescription.h"

#include <optional>

class KZGameObject3D;
class Projectile;
class TargetRanking;
class Tower;

enum class TowerControllerState : u8 { Stopped, Acquire, Aim, Fire, CoolDown };

class TowerController : public KZComponent {
public:
    TowerController();
    ~TowerController() override;

    using KZComponent::Initialize;
    virtual bool Initialize(TowerControllerDescription* description, Tower* tower);
    TowerControllerDescription* GetDescription() const { return mDescription; }
    Tower* GetTower() const;
    TowerControllerState GetState() const { return mState; }

    // The description's values as the tower's auras change them.
    f32 GetMinRange() const;
    f32 GetMaxRange() const;
    f32 GetFirePeriod(f32 carryOver) const;
    f32 GetCooldown() const;
    f32 GetDamage() const;
    u32 GetVolleySize() const { return mDescription ? mDescription->mWeaponVolleySize : 0; }
    f32 GetDamagePerSecond() const;
    // The full angle that one shot covers, in radians.
    virtual f32 GetFiringArc() const { return 0.0f; }

    void AddTargetTypeFlags(TargetTypeFlags flags) { mTargetTypeFlags = mTargetTypeFlags | flags; }
    void RemoveTargetTypeFlags(TargetTypeFlags flags) { mTargetTypeFlags = mTargetTypeFlags & ~flags; }
    void SetTargetingMode(TargetingMode mode) { mTargetingMode = mode; }
    TargetingMode GetTargetingMode() const { return mTargetingMode; }
    // The lists of candidates are renewed when they are first needed in a frame. This renews them at once.
    void RefreshTargetLists();
    virtual bool AcquireTarget() { return false; }
    virtual bool IsCurrentTargetValid() { return false; }

    // Returns true if FixedUpdate will only count timers on, so that it can run in a parallel-for.
    virtual bool IsFixedUpdateIndependent() const { return true; }

    // Winds the weapon down for good.
    virtual void RequestStop();
    virtual void ReclaimExpiredProjectile(Projectile* /*projectile*/) {}
    virtual void DrawFiringEffects() {}
    virtual void OnFireAnimationEvent() {}

    void Update(f32 deltaTime) override;
    // Takes the unscaled frame time.
    void AsyncUpdate(f32 deltaTime) final;
    void OnEnabled() override;
    void OnDisabled() override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

protected:
    using Targets = KZArray<KZGameObject3D*>;

    // The candidates within range, and those up to a fifth beyond it. They are good for the present frame.
    const Targets& GetInRangeTargets();
    const Targets& GetApproachingTargets();
    TargetRanking RankTargets(); // those within range

    // One frame of the weapon, in game time.
    virtual void UpdateWeapon(f32 seconds);
    virtual void OnStateChanged(TowerControllerState previous);
    virtual void FireWeapon() {}
    // Runs in every frame of a looping weapon's firing run.
    virtual void UpdateFiring() {}
    virtual bool CanTarget(KZGameObject3D* target);
    virtual bool RequiresTargets() const { return true; }
    virtual bool CanRetarget() const;
    virtual bool OnNoTargetAcquired() { return false; }
    virtual void ReviewTarget() {}
    virtual bool IsAimedAtTarget() { return false; }
    virtual bool IsInArc(f32 /*cosine*/) { return false; }

    // Logs a warning in the name of the controller class and returns false when the description is of
    // another class.
    bool CheckDescription(const KZClassType* expected, const KZClassType* controller) const;
    bool IsFiring() const { return mFiring; }
    bool IsValidTarget(KZGameObject3D* target);
    bool IsInRange(const KZGameObject3D* target) const;

    // Raises "event_fire_N" for the present fire point, counted from 0.
    void RaiseFirePointEvent();
    void NotifyTargetHit(KZGameObject3D* target);
    // The factor scales the damage and the stacks of the auras.
    void ApplyWeapon(const KZGameObject3D* target, f32 factor);
    bool ApplyWeaponToProjectile(Projectile* projectile);
    bool WillKillTarget(KZGameObject3D* target, u32 shots, f32 factor) const;

    // Doomed mobs will die of the shots that are on their way.
    void AddDoomedMob(KZGameObject3D* target);
    bool IsDoomedMob(const KZGameObject3D* mob) const;

    // It becomes null if the tower's file is reloaded without this weapon, which then falls silent.
    KZSafePtr<TowerControllerDescription> mDescription;
    KZSafePtr<Tower> mTower;
    TargetingMode mTargetingMode = TargetingMode::CoreCarriers;
    KZArray<KZSafePtr<KZGameObject3D>> mDoomedMobs;

private:
    bool RunPass(f32 seconds);
    void UpdateFireState(f32 seconds);
    bool KeepsFiringWhileTurning(bool isTargetValid);
    void SetState(TowerControllerState state);
    void AdvanceState();
    bool Fire();
    void StopFiring();
    bool IsConcealed(KZGameObject3D* target) const;
    void ApplyWeaponToTarget(RuntimeHandle target, f32 factor, bool throughProjectile);
    f32 GetModifiedValue(KZAuraProperty property, f32 TowerControllerDescription::*base) const;

    TowerControllerState mState = TowerControllerState::Stopped;
    f32 mStateTime = 0.0f;
    TargetTypeFlags mTargetTypeFlags = TargetTypeFlags::Mobs;
    Targets mInRangeTargets, mApproachingTargets;
    u32 mNumMobsInRange = 0; // They come before the power cores.
    std::optional<u32> mTargetListsFrame;
    bool mStopRequested = false;
    bool mLoopingFire = false; // It fires without volleys.
    bool mFiring = false;
    f32 mFiringTime = 0.0f; // seconds since the last firing run began
    u32 mShotsLeft = 0;
    f32 mFirePeriodTimer = 0.0f;
    f32 mCoolDownTimer = 0.0f;
    f32 mContinuousFireCosine = 1.0f;

    KZ_CLASS(TowerController, KZComponent)
};
