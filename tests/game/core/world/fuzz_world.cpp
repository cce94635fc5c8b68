// Reads any bytes as a map file. A map that is accepted can be played: it builds its path graphs, moves its blocks,
// is duplicated, and can be written and read again. Nothing of it stays behind.

#include "game/core/paths/levelpaths.h"
#include "game/gameclasses.h"
#include "tests/game/core/world/maps.h"

#include <cstdlib>

static void Play(PlainMaps& maps) {
    const std::string written = WriteMap(maps.mWorld);
    LevelPaths paths;
    paths.CreatePathGraph(maps.mWorld->mBlocks);
    paths.CreateEndpointGraphs();
    gPathSystem->DestroyAllGraphs();
    maps.mWorld->Update(0.03f);
    maps.mWorld->DuplicateLevel();
    if (!maps.Load(written))
        std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    PlainMaps maps;
    gLogLevelWithoutLog = {};
    const u32 numObjects = gpObjectManager->GetNumLiveObjects();
    if (maps.Load({reinterpret_cast<const char*>(data), size}))
        Play(maps);
    DeleteWorld(std::exchange(maps.mWorld, nullptr));
    PlainMaps::DeleteQueuedObjects();
    if (gpObjectManager->GetNumLiveObjects() != numObjects)
        std::abort();
    return 0;
}
