// Reads any bytes as a map file. A map that is accepted can be played: it builds its path graphs, moves its blocks,
// is duplicated, and can be written and read again. Nothing of it stays behind.

#include "game/core/paths/levelpaths.h"
#include "tests/fuzzing.h"
#include "tests/game/core/world/maps.h"

namespace {

class Maps : public FuzzTarget {
    std::vector<std::string> MakeSeeds() override {
        SampleMaps maps;
        maps.MakeSampleWorld();
        std::vector<std::string> seeds = {WriteMap(maps.mWorld), WriteMap(maps.mWorld, true)};
        DeleteWorld(maps.mWorld);

        // A level with a route from the gate to the housing.
        maps.AddSpawn({30, 30, 0}, "gate");
        maps.AddPad({90, 30, 0});
        maps.AddRoad({{150, 30, 0}, {330, 30, 0}, {330, 210, 0}});
        maps.AddFloor({330, 270, 0});
        maps.AddHousing({330, 360, 0}, "housing");
        maps.MakeWorld();
        seeds.push_back(WriteMap(maps.mWorld));
        return seeds;
    }

    bool Run(std::string_view bytes) override {
        SampleMaps maps;
        gLogLevelWithoutLog = {};
        const u32 numObjects = gpObjectManager->GetNumLiveObjects();
        const bool isAccepted = maps.Load(bytes);
        if (isAccepted)
            Play(maps);
        DeleteWorld(std::exchange(maps.mWorld, nullptr));
        PlainMaps::DeleteQueuedObjects();
        Require(gpObjectManager->GetNumLiveObjects() == numObjects, "No object stays behind.");
        return isAccepted;
    }

    static void Play(PlainMaps& maps) {
        const std::string written = WriteMap(maps.mWorld);
        LevelPaths paths;
        paths.CreatePathGraph(maps.mWorld->mBlocks);
        paths.CreateEndpointGraphs();
        gPathSystem->DestroyAllGraphs();
        maps.mWorld->Update(0.03f);
        maps.mWorld->DuplicateLevel();
        Require(maps.Load(written), "A map that was written can be read.");
    }
};

} // namespace

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<Maps>();
}
