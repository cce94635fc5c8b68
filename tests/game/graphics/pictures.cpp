#include "engine/core/kzgamecamera.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/graphics/primitives/kzdrawablelinelist.h"
#include "engine/graphics/primitives/kzquaddrawable.h"
#include "host/graphics/image.h"
#include "tests/game/graphics/scene.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace {

namespace fs = std::filesystem;

// Written to the folder that the variable KZ_PICTURES names, to be looked at.
Picture Draw(const std::string& name, const SceneOptions& options) {
    const Picture picture = DrawScene(options);
    if (const char* folder = std::getenv("KZ_PICTURES"))
        host::graphics::WriteImage(std::string(folder) + "/" + name + ".png", host::graphics::ImageFile::Png,
                                   picture.width, picture.height, picture.pixels);
    return picture;
}

int GetBrightness(const Picture::Color& color) {
    return color.r + color.g + color.b;
}

// Places in the scene as fractions of the picture.
struct Place {
    f32 x, y;
};
constexpr Place cSand = {0.9f, 0.9f}, cRoad = {0.385f, 0.9f}, cTealSphere = {0.281f, 0.63f},
                cBoxShadow = {0.156f, 0.71f}, cBoxTop = {0.2f, 0.5f}, cBoxSide = {0.19f, 0.6f},
                cCoreLight = {0.594f, 0.7f};

TEST(Pictures, ShowTheSceneInEveryModeAndQuality) {
    const struct {
        const char* name;
        const char* arguments;
        bool hasShadows;
        bool hasLights;
    } cases[] = {
        {"shading_0", "-gfx_quality 0", false, false},
        {"shading_4", "", true, true},
        {"lighting_0", "-deferredlighting -gfx_quality 0", false, false},
        {"lighting_4", "-deferredlighting", true, true},
        {"forward_0", "-forwardshading -gfx_quality 0", false, false},
        {"forward_4", "-forwardshading", true, false},
        {"simple", "-simplerenderer -gfx_quality 0", false, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        const Picture picture = Draw(test.name, {.arguments = test.arguments});
        ASSERT_EQ(picture.width, 320u);
        const auto see = [&](Place place) { return picture.GetColor(place.x, place.y); };
        const Picture::Color sand = see(cSand);
        EXPECT_GT(sand.r, 170);
        EXPECT_LT(sand.g, 245);
        EXPECT_GT(sand.r, sand.b + 20);
        EXPECT_GT(GetBrightness(sand), GetBrightness(see(cRoad)) + 100);
        EXPECT_GT(see(cTealSphere).g, see(cTealSphere).r + 30);
        EXPECT_GT(GetBrightness(see(cBoxTop)), GetBrightness(see(cBoxSide)) + 50);
        EXPECT_EQ(GetBrightness(see(cBoxShadow)) < GetBrightness(sand) - 120, test.hasShadows);
        EXPECT_EQ(see(cCoreLight).b > sand.b + 20, test.hasLights);
    }
}

} // namespace
