#include "host/graphics/image.h"
#include "tests/game/graphics/scene.h"

#include <gtest/gtest.h>

namespace {

// Written to the folder that the variable KZ_PICTURES names, to be looked at.
Picture Draw(const char* name, const SceneOptions& options) {
    const Picture picture = DrawScene(options);
    if (const char* folder = std::getenv("KZ_PICTURES"))
        host::graphics::WriteImage(std::string(folder) + "/" + name + ".png", host::graphics::ImageFile::Png,
                                   picture.width, picture.height, picture.pixels);
    return picture;
}

TEST(Pictures, TheSunLightsTheGround) {
    const Picture picture = Draw("deferred", {.arguments = "-gfx_quality 0"});
    ASSERT_EQ(picture.width, 320u);
    const Picture::Color sand = picture.GetColor(0.9f, 0.9f);
    EXPECT_GT(sand.r, 180);
    EXPECT_GT(sand.r, sand.b + 20);
}

} // namespace
