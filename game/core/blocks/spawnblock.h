#pragma once

// A place where mobs enter or leave the level. Missions find it by GetName, which is empty until it is set. The
// mobs that enter here take over its mPlayerPermissions.

#include "game/core/blocks/block.h"

class SpawnBlock : public Block {
public:
    // Missions give this name to the spawn point without one, where flying mobs enter and leave.
    static constexpr const char* cFlyingMobsName = "flying mobs";

    bool mIsEntry = true;
    bool mIsExit = true;

    // Where mobs come and go: on the ground, in the middle of the block, whose own position is that of its first voxel.
    KZVector3 GetGroundPosition() const;
    void Initialize() override { SetName(KZString()); }
    bool InitializeBlock(BlockDescription* description) override;
    BlockEditorProperties* CreateEditorProperties(const KZVector3Int<i32>& gridCoordinates) const override;
    void HandleMessage(KZMessage* message) override;
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

    KZ_CLASS(SpawnBlock, Block)
};
