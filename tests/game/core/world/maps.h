#pragma once

// Worlds and map files for tests, made of blocks without models.

#include "engine/fileio/kzserialize.h"
#include "engine/utilities/debug/kzloglimit.h"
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
