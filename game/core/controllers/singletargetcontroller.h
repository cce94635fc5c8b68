#pragma once

// A weapon that shoots at one target at a time: the tower system's designated target if it can, else the best
// candidate of its targeting mode. While nothing is in range, it turns the tower towards a target that is
// approaching. Its shots land at once.

#include "game/core/controllers/towercontroller.h"

class SingleTargetController : public TowerController {
public:
    using TowerController::Initialize;
    bool Initialize(TowerControllerDescription* description, Tower* tower) override;

    KZGameObject3D* GetCurrentTarget() const;
    bool HasPreAimTarget() const;
    bool AcquireTarget() override;
    bool IsCurrentTargetValid() override;

    void RequestStop() override;
    void FixedUpdate(f32 deltaTime) override { mLockTime += deltaTime; }
    void OnDisabled() override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

protected:
    // Runs after a new target has been acquired.
    virtual void OnTargetChanged() {}

    void FireWeapon() override;
    void UpdateFiring() override;
    bool CanTarget(KZGameObject3D* target) override;
    bool CanRetarget() const override;
    bool OnNoTargetAcquired() override;
    void ReviewTarget() override;
    bool IsAimedAtTarget() override;
    bool IsInArc(f32 cosine) override;

private:
    KZGameObject3D* FindBestTarget();
    bool IsLeftAlone(const KZGameObject3D* target) const;
    void SetTargets(KZGameObject3D* current, KZGameObject3D* preAim);

    KZSafePtr<KZGameObject3D> mCurrentTarget;
    KZSafePtr<KZGameObject3D> mPreAimTarget;
    f32 mLockTime = 0.0f;   // How long the current target has been held.
    f32 mLastReview = 0.0f; // The lock time of the last review.

    KZ_CLASS(SingleTargetController, TowerController)
};

// A single-target weapon whose shots hit everything in a cone around the barrel. It aims nearly half the cone
// ahead of its target, so that the cone covers the road that the target is about to walk.
class ConeTargetController : public SingleTargetController {
public:
    using TowerController::Initialize;
    bool Initialize(TowerControllerDescription* description, Tower* tower) override;
    f32 GetFiringArc() const override { return mConeAngle; }

protected:
    void FireWeapon() override;

private:
    f32 mConeAngle = 0.0f;
    f32 mConeCosine = 1.0f; // the cosine of half the cone's angle

    KZ_CLASS(ConeTargetController, SingleTargetController)
};
