/*
 * Lets a test put together a small level from five kinds of blocks described in memory. The
 * constructor sets the global path system and block content and registers the descriptions, the
 * Add methods create blocks from them, and the destructor gives both globals up for deletion.
 * Because of these globals only one such level can exist at a time.
 */
#pragma once

// Blocks of two by two voxels without models, and a path system for them. It needs a PlainWorld around it.

#include "engine/core/kzobjectmanager.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/roads/roadblock.h"
#include "game/gameclasses.h"

class PlainLevel {
public:
    PlainLevel() {
        using enum BlockAttributeFlags;
        InstallGameFactories();
        gPathSystem = KZCreate<PathSystem>();
        gBlockContent = KZCreate<BlockContent>();
        // The index is the kind that the Add methods pass on, so the order must match theirs, and
        // the length cNumKinds.
        const BlockAttributeFlags flags[] = {Walkable, Walkable | Buildable, Walkable | Spawn,
                                             Walkable | Road, PowerCoreHousing};
        for (u32 id = 0; id < cNumKinds; ++id) {
            mDescriptions[id].mId = id + 1;
            mDescriptions[id].mAttributeFlags = flags[id];
            mDescriptions[id].mGridVoxels = {{0, 0, 0}, {1, 0, 0}, {0, -1, 0}, {1, -1, 0}};
            gBlockContent->AddDescription(&mDescriptions[id], "test.block");
        }
    }
    ~PlainLevel() {
        // The global is cleared first, so nothing finds the object while it waits to be deleted.
        gpObjectManager->AddToDeleteList(std::exchange(gPathSystem, nullptr));
        gpObjectManager->AddToDeleteList(std::exchange(gBlockContent, nullptr));
    }

    // Each position is the middle of the block's floor.
    Block* AddFloor(const KZVector3& middle) { return Add<Block>(0, middle); }
    BuildableBlock* AddPad(const KZVector3& middle) { return Add<BuildableBlock>(1, middle); }
    SpawnBlock* AddSpawn(const KZVector3& middle, const char* name) {
        auto* spawn = Add<SpawnBlock>(2, middle);
        spawn->SetName(name);
        return spawn;
    }
    KZArray<RoadBlock*> AddRoad(std::initializer_list<KZVector3> middles) {
        KZArray<RoadBlock*> road;
        for (const KZVector3& middle : middles) {
            road.push_back(Add<RoadBlock>(3, middle));
            // Each block is connected to the one before it, so three positions give two
            // connections.
            if (road.size() > 1)
                ConnectRoadBlocks(road.end()[-2], road.back());
        }
        return road;
    }
    // Its ring reaches 60 units from the middle, and joins floor that begins there.
    PowerCoreHousingBlock* AddHousing(const KZVector3& middle, const char* name) {
        auto* housing = Add<PowerCoreHousingBlock>(4, middle);
        housing->SetName(name);
        housing->SetBuildOffset(cMiddle);
        return housing;
    }

    // Every block in the order of placement, which tests rely on when they pick one by index.
    KZArray<KZSafePtr<Block>> mBlocks;

private:
    static constexpr u32 cNumKinds = 5;
    // From a block's position to the middle of its floor. The voxels are 30 units wide with
    // centres at 0 and 30 in x and 0 and -30 in y, and the floor is half a voxel below them. A
    // floor at (30, 0, 0) puts the block at (15, 15, 15).
    static constexpr KZVector3 cMiddle = {15, -15, -15};

    template <class Class>
    Class* Add(u32 kind, const KZVector3& middle) {
        // The cast is unchecked: Class has to be what the factories create for the flags of this
        // kind.
        auto* block = static_cast<Class*>(gBlockContent->CreateBlock(mDescriptions[kind].mId));
        block->SetPlacement(middle - cMiddle, KZVector3::cUnitY);
        mBlocks.push_back(block);
        return block;
    }

    BlockDescription mDescriptions[cNumKinds];
};
