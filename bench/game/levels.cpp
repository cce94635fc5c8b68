// Loads a level with the game's models and builds its path graphs, at one size and at four times that size.

#include "bench/ratio.h"
#include "game/core/paths/levelpaths.h"
#include "tests/game/core/world/maps.h"
#include "tests/play/gamedriver.h"
#include "tests/playerfolder.h"

namespace {

Block* Place(GameWorld* world, const char* type, i32 x, i32 y) {
    KZArray<BlockDescription*> types;
    gBlockContent->GetBlockDescriptions(&types);
    const KZString model = KZFormat("Blocks/%s.mid", type);
    Block* block = gBlockContent->CreateBlock(
        (*std::ranges::find(types, model, &BlockDescription::mBlockMidAssetName))->mId);
    block->MoveTo({static_cast<f32>(x) * 60 - 15, static_cast<f32>(y) * 60 + 15, 15});
    world->PlaceBlock(block, BlockChangeMode::Later);
    return block;
}

// A square of floor with pads in it, a gate in one corner, a housing near the other, and a road that zigzags
// over all of it high above. The side counts blocks.
std::string MakeMap(i32 side) {
    auto* world = KZCreate<GameWorld>();
    Place(world, "gate", -1, 0)->SetName("gate");
    Block* housing = Place(world, "housing", side - 3, side - 3);
    housing->MoveTo(housing->GetPosition() + KZVector3(30, 30, 0));
    housing->SetName("housing");
    RoadBlock* previous = nullptr;
    for (i32 y = 0; y < side; ++y) {
        for (i32 x = 0; x < side; ++x) {
            if (std::min(x, y) < side - 3 || std::max(x, y) == side - 1)
                Place(world, x % 4 == 1 && y % 4 == 1 ? "pad" : "floor_2", x, y);
            if (x % 4 != 0 || y % 4 != 0)
                continue;
            auto* road = static_cast<RoadBlock*>(Place(world, "road", y % 8 == 0 ? x : side - 4 - x, y));
            road->MoveTo(road->GetPosition() + KZVector3(0, 0, 150));
            ConnectRoadBlocks(std::exchange(previous, road), road);
        }
    }
    const std::string map = WriteMap(world);
    DeleteWorld(world);
    return map;
}

GameScript Measure() {
    gBlockContent->LoadAllBlockAssets();
    co_await Until([] { return gBlockContent->IsLoaded(); });
    const std::string maps[] = {MakeMap(48), MakeMap(96)};
    double best[2] = {1e30, 1e30};
    for (u32 turn = 0; turn < 18; ++turn) {
        co_await Frames(3); // in which the previous world dies
        GameWorld* world = nullptr;
        LevelPaths paths;
        best[turn % 2] = std::min(best[turn % 2], bench::Seconds([&] {
                                      world = ReadMap(maps[turn % 2]);
                                      paths.CreatePathGraph(world->mBlocks);
                                      paths.CreateEndpointGraphs();
                                  }));
        if (!LevelPaths::HasRoute(world->mSpawnBlocks[0]->GetPosition(), "housing"))
            std::abort();
        gPathSystem->DestroyAllGraphs();
        DeleteWorld(world);
    }
    std::printf("2,400 blocks: %.1f ms, 9,800 blocks: %.1f ms\n", best[0] * 1e3, best[1] * 1e3);
    bench::Report("loading a level and its graphs at 4 times the size", best[1] / best[0], 5.0);
}

} // namespace

int main() {
    const TemporaryPlayerFolder folder;
    return RunGame({}, &Measure);
}
