#pragma once

// Weapons that act on everything around the tower. They have no single target and never wait for the turret.

#include "game/core/controllers/projectilepool.h"
#include "game/core/controllers/towercontroller.h"

// Each shot hits every valid target in range at once.
class CircleTargetController : public TowerController {
public:
    using TowerController::Initialize;
    bool Initialize(TowerControllerDescription* description, Tower* tower) override;

    bool AcquireTarget() override { return IsCurrentTargetValid(); }
    // Whether any target is in range.
    bool IsCurrentTargetValid() override;
    bool HasApproachingTarget();

protected:
    void FireWeapon() override;
    bool RequiresTargets() const override;
    bool IsAimedAtTarget() override { return IsCurrentTargetValid(); }

    KZ_CLASS(CircleTargetController, TowerController)
};

// While it fires, the tower spins and lobs a stream of projectiles. They are only for show.
class ConcussionController : public CircleTargetController {
public:
    ~ConcussionController() override;

    using TowerController::Initialize;
    bool Initialize(TowerControllerDescription* description, Tower* tower) override;
    void ReclaimExpiredProjectile(Projectile* projectile) override;
    bool IsFixedUpdateIndependent() const override { return !IsFiring(); }
    void FixedUpdate(f32 deltaTime) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

protected:
    void UpdateWeapon(f32 seconds) override;

private:
    void FireProjectile();

    f32 mProjectileTimer = 0.0f;
    ProjectilePool mProjectiles{this};

    KZ_CLASS(ConcussionController, CircleTargetController)
};

// Each shot is a ring that grows from the tower and hits every target once when it reaches it. Beyond the
// full-damage range the effect falls off, to nothing at the maximum range.
class TemporalController : public CircleTargetController {
public:
    using TowerController::Initialize;
    bool Initialize(TowerControllerDescription* description, Tower* tower) override;
    void RequestStop() override;
    bool IsFixedUpdateIndependent() const override { return !mPulseActive; }
    void FixedUpdate(f32 deltaTime) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

protected:
    void FireWeapon() override;

private:
    const TemporalControllerDescription& GetTemporalDescription() const;
    void ApplyPulse();

    bool mPulseActive = false;
    f32 mPulseRadius = 0.0f;
    f32 mPulseStepTimer = 0.0f;
    KZArray<KZSafePtr<KZGameObject3D>> mTargetsHit; // the targets that the current pulse has hit

    KZ_CLASS(TemporalController, CircleTargetController)
};
