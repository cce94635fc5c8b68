#include "engine/terrainwrapper/heightmap.h"
#include "tests/files.h"
#include "tools/kzassets/compilers.h"

#include <gmock/gmock.h>
#include <stb/stb_image_write.h>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class TerrainSources : public testing::Test {
protected:
    CompiledAsset CompileText(const std::string& name, const std::string& text) {
        WriteFile(mFolder / name, text);
        return CompileAsset(mFolder.GetPath(), name);
    }

    // The top row is white, and the rest black.
    CompiledAsset CompilePicture(const std::string& name, int width, int height) {
        std::vector<u8> pixels(width * height);
        std::fill_n(pixels.begin(), width, 255);
        stbi_write_png((mFolder / name).c_str(), width, height, 1, pixels.data(), width);
        return CompileAsset(mFolder.GetPath(), name);
    }

    static Heightmap ToHeightmap(const CompiledAsset& asset) {
        Heightmap heightmap;
        EXPECT_TRUE(heightmap.Load({reinterpret_cast<const u8*>(asset.mBytes.data()), asset.mBytes.size()},
                                   1280, 100, "test"));
        return heightmap;
    }

    const TemporaryFolder mFolder;
};

TEST_F(TerrainSources, ComeFromPicturesWithTheFarEdgeOnTop) {
    const Heightmap heightmap = ToHeightmap(CompilePicture("a.heightfield.png", 128, 128));
    EXPECT_EQ(heightmap.GetSample(5, 127), 50);
    EXPECT_EQ(heightmap.GetSample(5, 126), -50);
    EXPECT_EQ(CompilePicture("a.mask.png", 1, 2).mBytes,
              std::string("MASK\0\0\0\0\1\0\0\0\2\0\0\0\xFF\0", 18));

    for (const auto& [width, height] : {std::pair(128, 256), {129, 129}, {64, 64}})
        EXPECT_THAT(CompilePicture("a.heightfield.png", width, height).mErrors,
                    ElementsAre(HasSubstr("a.heightfield.png")));
    EXPECT_THAT(CompilePicture("a.mask.png", 4097, 1).mErrors, ElementsAre(HasSubstr("a.mask.png")));
    const std::string cut("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\0\1\0\0\0\1\x8\0\0\0\0", 29);
    EXPECT_THAT(CompileText("a.mask.png", cut).mErrors, ElementsAre(HasSubstr("it is damaged")));
}

TEST_F(TerrainSources, ComeFromRecipesWhoseMasksFollowTheHeights) {
    const CompiledAsset heights = CompileText("a.heightfield.json", R"({
        "size": 128, "worldSize": 1280, "heightScale": 100, "steps": [
            { "set": -10 },
            { "add": [2, 20], "where": { "circle": [320, 320, 100], "between": [50, -50] } } ] })");
    const Heightmap heightmap = ToHeightmap(heights);
    for (const auto& [x, height] : {std::pair(320.0f, 30), {420.0f, 10}, {-320.0f, -10}})
        EXPECT_NEAR(heightmap.GetHeight(640 + x, 640 + 320), height, 0.01);

    const CompiledAsset mask = CompileText("a.mask.json", R"({
        "size": 2, "heightfield": "a.heightfield.json",
        "steps": [{ "set": { "terrain": "height", "between": [0, 10] } }] })");
    EXPECT_EQ(mask.mBytes.substr(16), std::string("\0\xFF\0\0", 4));
    EXPECT_THAT(mask.mInputs, ElementsAre(mFolder / "a.heightfield.json"));

    EXPECT_THAT(CompileText("a.biome.json", R"({"class": "BiomeDescription", "mWorldSize": 1280,
        "mHeightfieldName": "a.heightfield", "mHeightScale": 90})")
                    .mWarnings,
                ElementsAre(HasSubstr(":2: mHeightScale: must be 100")));

    const std::pair<const char*, const char*> mistakes[] = {
        {R"({ "set": 60 })", ":1: heightScale: is too small"},
        {R"({ "set": 1, "add": 1 })", ":2: a step has either"},
        {R"({ "set": { "noise": 50, "time": 2 } })", ":2: time: is not known"},
        {R"({ "set": { "noise": 0 } })", ":2: noise: must be a number"},
        {R"({ "set": { "box": [1, 2] } })", ":2: box: must be a list of 4"},
        {R"({ "set": { "terrain": "height" } })", ":2: terrain:"},
        {R"({ "set": "high" })", ":2: must be an object"},
    };
    for (const auto& [step, error] : mistakes) {
        const std::string text = R"({ "size": 128, "worldSize": 1280, "heightScale": 100, "steps": [)";
        EXPECT_THAT(CompileText("b.heightfield.json", text + "\n" + step + "] }").mErrors,
                    ElementsAre(HasSubstr(std::string("b.heightfield.json") + error)));
    }
}

} // namespace
