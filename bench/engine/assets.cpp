// Loading through the whole pipeline, measured against reading the same files in a bare loop.

#include "bench/ratio.h"
#include "engine/assets/kzdataassets.h"
#include "tests/engine/assets/assetworld.h"
#include "tests/engine/assets/packwriter.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr u32 cNumAssets = 5000;
constexpr u32 cAssetSize = 2000;

// Spreads the files over 50 folders: asset 123 is folder23/asset123.bytes. On disk the name has
// "bin" appended, which ReadBare adds itself.
std::string GetName(u32 i) {
    return "folder" + std::to_string(i % 50) + "/asset" + std::to_string(i) + ".bytes";
}

// The same files with the least that reading takes: one open, one read.
void ReadBare() {
    for (u32 i = 0; i < cNumAssets; ++i) {
        const int file = open((GetName(i) + "bin").c_str(), O_RDONLY);
        struct stat status;
        fstat(file, &status);
        const auto bytes = std::make_unique<char[]>(static_cast<size_t>(status.st_size));
        bench::Keep(read(file, bytes.get(), static_cast<size_t>(status.st_size)));
        close(file);
    }
}

void LoadAll(AssetWorld* world) {
    std::vector<KZAsset*> assets(cNumAssets);
    world->InUpdate([&] {
        // The ids are taken to be the order in which main adds the files, 0 to 4999.
        for (u32 i = 0; i < cNumAssets; ++i)
            assets[i] = gpAssetManager->RequestAssetById(i, nullptr, 0, KZAllocationCategory::Default, false);
    });
    // Lives outside the condition, so each poll goes on from the first asset not yet seen loaded
    // instead of starting over.
    u32 numLoaded = 0;
    world->WaitUntil([&] {
        while (numLoaded < cNumAssets && assets[numLoaded]->IsLoaded())
            ++numLoaded;
        return numLoaded == cNumAssets;
    });
}

void Unload(AssetWorld* world) {
    world->InUpdate([] {
        for (u32 i = 0; i < cNumAssets; ++i)
            gpAssetManager->ReleaseAsset(i);
    });
    // Lets three frames pass between the releases and the next turn's requests for the same ids.
    world->WaitFrames(3);
}

} // namespace

int main() {
    AssetWorld world;
    std::vector<PackedFile> files;
    for (u32 i = 0; i < cNumAssets; ++i) {
        // One letter repeated 2000 times; asset 27 is all 'b'.
        const std::string bytes(cAssetSize, static_cast<char>('a' + i % 26));
        world.Add(GetName(i), bytes, KZBinaryDataAsset::cTypeHash);
        files.push_back({GetName(i), Compress(bytes), cAssetSize, 0});
    }
    world.WriteDatabase();

    // Shared by both calls of measure, so it ends as the best of 18 runs, while each pipeline
    // figure is the best of 9.
    double bare = 1e30;
    const auto measure = [&] {
        double best = 1e30;
        for (int turn = 0; turn < 9; ++turn) {
            bare = std::min(bare, bench::Seconds(ReadBare));
            best = std::min(best, bench::Seconds([&] { LoadAll(&world); }));
            // Outside the timed part, but needed so that the next turn has to load again.
            Unload(&world);
        }
        return best;
    };
    world.Start();
    const double loose = measure();
    // The world is stopped while the packs are written, and the same assets are then requested
    // with packs preferred.
    world.Stop();
    WritePack("data", files);
    world.Start("-preferpackfiles");
    const double packed = measure();
    std::printf("5000 assets: bare loop %.1f ms, loose files %.1f ms, packs %.1f ms\n", bare * 1e3,
                loose * 1e3, packed * 1e3);
    bench::Report("5000 loose assets loaded / the files read in a loop", loose / bare, 2.0);
    bench::Report("5000 assets from packs / from loose files", packed / loose, 1.0);
}
