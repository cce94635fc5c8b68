#pragma once

// A single-target weapon whose damage and auras travel in projectiles. Once enough of them are on their way to
// kill the target, it marks the mob as doomed and turns to another one.

#include "game/core/controllers/projectilepool.h"
#include "game/core/controllers/singletargetcontroller.h"

class WeaponProjectileController : public SingleTargetController {
public:
    using TowerController::Initialize;
    bool Initialize(TowerControllerDescription* description, Tower* tower) override;
    void ReclaimExpiredProjectile(Projectile* projectile) override;
    void OnFireAnimationEvent() override;
    void Update(f32 deltaTime) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

protected:
    void UpdateWeapon(f32 seconds) override;
    void OnStateChanged(TowerControllerState previous) override;
    void FireWeapon() override;
    bool CanRetarget() const override;
    bool IsAimedAtTarget() override;
    void OnTargetChanged() override { mDoomedAimTimer = 0.0f; }

private:
    const WeaponProjectileControllerDescription& GetProjectileWeaponDescription() const;
    void FireAtCurrentTarget();
    void FireProjectile();

    ProjectilePool mProjectiles{this};
    bool mLockOnProjectiles = false;
    f32 mLeadTime = 0.0f;       // The projectiles' estimated flight time.
    bool mShotFired = false;    // true once a shot of the current volley has been fired
    f32 mDoomedAimTimer = 0.0f; // While it is positive, the turret stays on its doomed target.
    // A slice may not launch projectiles, so its shots wait for the next Update. The two never overlap.
    u32 mPendingShots = 0;

    KZ_CLASS(WeaponProjectileController, SingleTargetController)
};
