// Whole frames of terrain with scattered models, seen from the same height on a map and on one with sixteen times
// the area.

#include "bench/ratio.h"
#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/terrainwrapper/biomedescription.h"
#include "engine/terrainwrapper/maskimage.h"
#include "engine/terrainwrapper/terrainobject.h"
#include "game/ui/gameui.h"
#include "tests/play/gamedriver.h"

#include <fstream>

namespace {

namespace fs = std::filesystem;

// Writes a file and requests it as an asset.
template <class Value>
KZAsset* AddAsset(const fs::path& name, const std::vector<Value>& values) {
    // The stream is a temporary, so the file is complete and closed at the end of this statement,
    // before the asset is requested. The file has "bin" after the name under which the asset is
    // asked for: 512.heightfield is stored as 512.heightfieldbin.
    std::ofstream(name.string() + "bin", std::ios::binary)
        .write(reinterpret_cast<const char*>(values.data()),
               static_cast<std::streamsize>(values.size() * sizeof(Value)));
    return gpAssetManager->RequestAsset(name.c_str(), nullptr, 0, KZBinaryDataAsset::ClassType(),
                                        KZAllocationCategory::Default, false);
}

// The folder is taken by value, so the coroutine keeps its own copy while it is suspended. The
// result goes out through the pointer, whose target has to live until the coroutine ends.
GameScript MeasureFrame(fs::path folder, i32 size, f64* seconds) {
    std::vector<u16> samples;
    // Waves run along each row, between 30,768 and 34,768, which fits into 16 bits. They are
    // counted from the middle column, so both sizes have the same shape around their middle.
    for (i32 i = 0; i < size * size; ++i)
        samples.push_back(static_cast<u16>(32768 + 2000 * std::sin((i % size - size / 2) / 9.0)));
    const fs::path heightfield = folder / (std::to_string(size) + ".heightfield"),
                   mask = folder / "white.mask";
    const KZAsset* assets[] = {gpAssetManager->RequestAsset("Terrain/landfall.biome", nullptr),
                               AddAsset(heightfield, samples),
                               AddAsset(mask, std::vector<u32>{MaskImage::cMagic, 0, 2, 2, ~0u})};
    for (const KZAsset* asset : assets)
        co_await Until([asset] { return asset->IsLoaded(); });

    auto* biome = KZCreate<BiomeDescription>();
    // The changes below go into a copy, which leaves the object of the loaded asset as it is.
    KZCopySerializable(static_cast<const KZSerializedDataAsset*>(assets[0])->GetObject(), biome);
    biome->mHeightfieldName = heightfield.c_str();
    // With 12 units to a sample, the sides are 6,144 and 24,576 units long. The spacing stays the
    // same, and only the extent grows.
    biome->mWorldSize = 12.0f * static_cast<f32>(size);
    // This comes after the new name and size are set, so that it works with them and not with the
    // copied ones. The same goes for the layers.
    biome->OnSerializeComplete(nullptr, false);
    for (TDOLayerDescription& layer : biome->mDistributionLayers) {
        layer.mMaskFileName = mask.c_str();
        layer.OnSerializeComplete(nullptr, false);
    }
    auto* terrain = KZCreate<TerrainObject>();
    terrain->SetBiome(biome);

    auto* camera = KZCreate<KZGameCamera>();
    camera->SetPosition({0, -600, 860});
    // The direction is the position negated, so the camera looks at the origin on both maps.
    camera->GetWorldPlacement().SetOrientation(KZVector3(0, 600, -860).GetNormalized(), KZVector3::cUnitZ);
    gpGraphicsManager->RequestScreenSegmentCamera(0, camera);
    gpGameUI->OpenShellBackground(false); // Nothing is drawn behind it.
    gpGraphicsManager->SetDrawingEnabled(true);
    *seconds = 1e30;
    for (int frame = 0; frame < 30; ++frame) {
        const auto begin = std::chrono::steady_clock::now();
        gpObjectManager->UpdateGameObjects(cFrameTime);
        co_await Frames(1);
        // The first 10 frames are left out, as loading and first-time work may still be going on.
        // The best of the other 20 counts.
        if (frame >= 10)
            *seconds = std::min(*seconds,
                                std::chrono::duration<f64>(std::chrono::steady_clock::now() - begin).count());
    }
    std::printf("%d x %d samples: %.1f ms a frame\n", size, size, *seconds * 1e3);

    // The second map runs in the same game, so the first one has to clear away its objects and
    // give back its assets.
    for (KZTypedClass* object : std::vector<KZTypedClass*>{terrain, camera, biome})
        gpObjectManager->AddToDeleteList(object);
    for (const KZAsset* asset : assets)
        gpAssetManager->ReleaseAsset(asset->GetRadId());
}

} // namespace

int main() {
    char folder[] = "/tmp/benchXXXXXX";
    if (!mkdtemp(folder))
        return 1;
    const int status =
        RunGame({.mArguments = {"-gfx_quality", "0", "-windowsize", "320", "180"}}, [&]() -> GameScript {
            f64 small, large;
            // Each measurement is awaited to its end, so the two maps are never set up at the same
            // time and both results are there for the report.
            co_await MeasureFrame(folder, 512, &small);
            co_await MeasureFrame(folder, 2048, &large);
            bench::Report("frame of terrain, on a map of 16 times the area", large / small, 1.5);
        });
    fs::remove_all(folder);
    return status;
}
