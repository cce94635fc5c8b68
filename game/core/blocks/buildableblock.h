#pragma once

// A tower pad. It holds one tower or one boost tower, opens and closes as they come and go, and tells them when
// to deploy. Every boost tower carries a pad of its own. mPlayerPermissions says who may build here.

#include "game/core/blocks/block.h"

class BoostTower;
class Tower;

enum class BuildState : u32 { NotBuildable = 0, Busy = 1, Free = 3, Occupied = 4 };

class BuildableBlock : public Block {
public:
    BuildableBlock();
    ~BuildableBlock() override;

    Tower* GetOccupantTower() const;
    BoostTower* GetOccupantBoostTower() const;
    // A tower that waits for the pad's animation to end.
    Tower* GetPendingOccupantTower() const;
    // Null removes the occupant. During a pad animation a tower waits until that has ended.
    virtual void SetOccupantTower(Tower* tower);
    virtual void SetOccupantBoostTower(BoostTower* boostTower);

    // The boost tower that carries this pad.
    BoostTower* GetAttachedBoostTower() const;
    void SetAttachedBoostTower(BoostTower* boostTower);

    // The bone on which a tower stands, or -1.
    i32 GetBuildBone() const { return mBuildBone; }
    KZVector3 GetBuildPosition() const;
    bool CanBuild() const;
    BuildState GetBuildState();

    // For a boost tower's top pad. Rising also shows the model.
    void PlayRiseAnimation();
    void PlayRetractAnimation();
    bool IsNamedAnimationPlaying(const KZString& name) const;
    bool IsAnimationPlaying(i32 handle) const;

    bool InitializeBlock(BlockDescription* description) override;
    bool IsAnimating() const override;
    BlockEditorProperties* CreateEditorProperties(const KZVector3Int<i32>& gridCoordinates) const override;
    void AnimationTextEvent(const KZString& text) override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

private:
    static constexpr i8 cNone = -1;
    // Stands for an animation that the model lacks. It ends in the next update.
    static constexpr i8 cMissing = -2;
    // Stands for a close animation that has to wait for another animation to end.
    static constexpr i8 cWaiting = -3;

    i8 StartPadAnimation(const char* name);
    void Close();
    void OnOpened();
    void OnClosed();

    KZSafePtr<Tower> mPendingOccupantTower;
    KZSafePtr<Tower> mOccupantTower;
    KZSafePtr<BoostTower> mOccupantBoostTower;
    KZSafePtr<BoostTower> mCarryingBoostTower;
    bool mBoostRemoved = false;
    i32 mBuildBone = -1;
    // Animation handles, each set while it plays.
    i8 mOpenAnimation = cNone, mCloseAnimation = cNone, mPadAnimation = cNone;

    KZ_CLASS(BuildableBlock, Block)
};
