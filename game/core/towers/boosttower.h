#pragma once

// A raised pad without a weapon. It stands on a pad, carries a pad of its own, and lends the aura that the
// player has chosen to the tower on top. TowerSystem creates it. Update job only.

#include "engine/core/kzgameobject3d.h"
#include "game/core/descriptions/towerdescription.h"

class BuildableBlock;

enum class BoostTowerState : u8 {
    BoostIdle,
    BoostRising,
    BoostDeployed,
    BoostRetractRequested, // It waits for the top pad to close.
    BoostRetracting,
};

class BoostTower : public KZGameObject3D {
public:
    BoostTower();
    ~BoostTower() override;

    // Whether the description's block can be created and built on. If not, the log says so.
    static bool IsComplete(const BoostTowerDescription& description);
    using KZGameObject3D::Initialize;
    bool Initialize(BoostTowerDescription* description);
    BoostTowerDescription* GetBoostTowerDescription() const { return mBoostTowerDescription; }

    // The pad that it stands on, and the pad that it carries.
    BuildableBlock* GetPadBlock() const;
    void SetPadBlock(BuildableBlock* pad);
    BuildableBlock* GetBoostBlock() const;
    void SetWorldPosition(const KZVector3& position);
    void UpdateWorldPlacement();

    BoostTowerState GetState() const { return mState; }
    bool IsDeployed() const { return mState == BoostTowerState::BoostDeployed; }
    // True from the moment of the sale. Nothing may be built on it then.
    bool IsRetracting() const;
    void RequestDeploy();
    void RequestRetract();

    // Gives the tower on top the aura of that name, if the description offers it.
    void ApplyBoostAura(const KZString& auraName);
    const KZString& GetBoostAuraName() const { return mBoostAuraName; }
    // Returns false while no aura has been chosen.
    bool GetCurrentAuraName(KZString* name) const;

    void Reset() override;
    void AnimationTextEvent(const KZString& text) override;
    void FixedUpdate(f32 deltaTime) override;
    void Update(f32 deltaTime) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;
    bool OnSerializeComplete(KZSerializeContext* context, bool isWriting) override;

private:
    bool SetDescription(BoostTowerDescription* description);
    bool CreateBoostBlock();
    void ShowBoostBlock(bool show);
    void SetState(BoostTowerState state);
    void Remove();

    KZSafePtr<BoostTowerDescription> mBoostTowerDescription;
    KZSafePtr<BuildableBlock> mPadBlock;
    KZSafePtr<BuildableBlock> mBoostBlock;
    BoostTowerState mState = BoostTowerState::BoostIdle;
    BoostTowerState mPendingState = BoostTowerState::BoostIdle;
    f32 mStateTime = 0.0f;
    bool mRemoveWhenIdle = false;
    KZString mBoostAuraName;

    KZ_CLASS(BoostTower, KZGameObject3D)
};
