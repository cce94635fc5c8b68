#pragma once

// Worlds and map files for tests, made of blocks without models.

#include "engine/fileio/kzserialize.h"
#include "engine/utilities/debug/kzloglimit.h"
#include "game/core/blocks/lightblock.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/world/gameworld.h"
#include "game/core/world/gameworldasset.h"
#include "tests/engine/plainworld.h"
#include "tests/game/core/paths/plainlevel.h"

#include <string>

// A stream to write into, value by value.
class Bytes {
public:
    Bytes() { mStream.OpenGrowingBuffer(); }

    template <class... Values>
    Bytes& Add(Values... values) {
        (KZSerialize(&mContext, &mStream, true, &values), ...);
        return *this;
    }
    std::string Get() const {
        return {reinterpret_cast<const char*>(mStream.GetBuffer()), mStream.GetPosition()};
    }

    KZSerializeContext mContext;
    KZStream mStream;
};

inline std::string WriteMap(GameWorld* world, bool swapBytes = false) {
    Bytes bytes;
    bytes.mContext.mSwapBytes = swapBytes;
    GameWorldAsset::WriteHeader(&bytes.mContext, &bytes.mStream, *world);
    world->Serialize(&bytes.mContext, &bytes.mStream, true);
    return bytes.Get();
}

inline void DeleteWorld(GameWorld* world) {
    if (!world)
        return;
    world->DestroyWorldObjects();
    gpObjectManager->AddToDeleteList(world);
}

// Returns null when the map is refused.
inline GameWorld* ReadMap(std::string_view bytes) {
    KZStream* stream = KZStream::Create();
    stream->AttachBuffer(bytes.data(), bytes.size());
    GameWorldAsset asset;
    asset.SetFile("test.vlw", stream);
    asset.ReadDependentAssets();
    GameWorld* world = asset.CreateGameWorld();
    if (asset.IsUsable())
        return world;
    DeleteWorld(world);
    return nullptr;
}

// Keeps the engine's verbose lines out of the output.
struct QuietLog {
    QuietLog() { gLogLevelWithoutLog = KZLogLevel::Warning; }
    ~QuietLog() { gLogLevelWithoutLog = KZLogLevel::Verbose; }
};

class PlainMaps : QuietLog, public PlainWorld, public PlainLevel {
public:
    ~PlainMaps() {
        DeleteWorld(mWorld);
        DeleteQueuedObjects();
    }

    static void DeleteQueuedObjects() { gpObjectManager->ProcessDeleteList(true); }

    // Moves the blocks that have been added into a new mWorld.
    void MakeWorld() {
        mWorld = KZCreate<GameWorld>();
        for (Block* block : std::exchange(mBlocks, {}))
            mWorld->PlaceBlock(block, BlockChangeMode::Later);
        mWorld->RenumberBlocks();
        mWorld->UpdateWorldBounds();
    }

    // Replaces mWorld. Returns false when the map is refused.
    bool Load(std::string_view bytes) {
        DeleteWorld(std::exchange(mWorld, nullptr));
        DeleteQueuedObjects();
        mWorld = ReadMap(bytes);
        return mWorld != nullptr;
    }

    KZSafePtr<GameWorld> mWorld;
};

class SampleMaps : public PlainMaps {
public:
    static constexpr u32 cLightId = 9;

    SampleMaps() {
        mLamp.mId = cLightId;
        mLamp.mAttributeFlags = BlockAttributeFlags::Light;
        gBlockContent->AddDescription(&mLamp, "lamp.block");
    }

    // One block of each kind, none of them with default values.
    void MakeSampleWorld() {
        Block* floor = AddFloor({30, 30, 0});
        floor->SetBlockTransform("up", cHomeKeyframeName, 2.0f, floor->GetPosition() + KZVector3(0, 0, 60));
        floor->SetModelOffset({1, 2, 3}, {0, 0, 40});
        floor->mWalkableOverride = WalkableOverride::NotWalkable;
        EventsDescription events;
        events.mEvents.emplace_back(KZCreate<Event>())->mName = "ring";
        floor->SetEvents(&events);
        events.DestroyOwnedObjects();
        AddPad({90, 30, 0})->mPlayerPermissions = 2;
        AddSpawn({150, 30, 0}, "west")->mIsExit = false;
        AddHousing({300, 30, 0}, "beacon")->mInitialCores = 7;
        AddRoad({{0, 300, 0}, {300, 300, 0}, {300, 600, 30}})[1]->mFilletDistance = 0.5f;
        auto* lamp = static_cast<LightBlock*>(gBlockContent->CreateBlock(cLightId));
        lamp->mFalloffRadius = 99.0f;
        mBlocks.push_back(lamp);
        MakeWorld();
        BlockGroup& group = mWorld->mBlockGroups.emplace_back();
        group.mName = "lifts";
        group.mBlockIndices = {0, 2, 7};
    }

    BlockDescription mLamp;
};
