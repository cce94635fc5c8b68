#pragma once

// A single-target weapon whose lightning jumps on from mob to mob, weaker with each jump. It needs no aim.
// While a discharge is visible, the weapon neither fires again nor changes its target.

#include "game/core/controllers/singletargetcontroller.h"

class LightningEffect;
class Mob;

class TeslaLightningController : public SingleTargetController {
public:
    TeslaLightningController();
    ~TeslaLightningController() override;

    using TowerController::Initialize;
    bool Initialize(TowerControllerDescription* description, Tower* tower) override;
    void RequestStop() override;
    void DrawFiringEffects() override;
    bool IsFixedUpdateIndependent() const override { return !mDischarging; }
    void FixedUpdate(f32 deltaTime) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

protected:
    void FireWeapon() override;
    bool CanRetarget() const override;
    bool IsAimedAtTarget() override { return GetCurrentTarget() != nullptr; }

private:
    // An effect that a chained mob shows at some time during the discharge.
    struct SpecialHitEvent {
        KZSafePtr<Mob> mMob;
        KZString mName;
        f32 mTimeLeft;
    };

    const TeslaLightningControllerDescription& GetTeslaDescription() const;
    void Strike(KZGameObject3D* target, f32 factor);
    Mob* FindNextLink() const;
    void ScheduleSpecialHitEvents(Mob* mob);
    void EndDischarge();

    KZArray<KZSafePtr<Mob>> mChain; // It begins with the current target.
    KZArray<SpecialHitEvent> mSpecialHitEvents;
    f32 mTotalEventWeight = 0.0f;
    bool mDischarging = false;
    f32 mEffectTimer = 0.0f;
    KZSafePtr<LightningEffect> mLightningEffect;

    KZ_CLASS(TeslaLightningController, SingleTargetController)
};
