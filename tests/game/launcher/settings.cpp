#include "game/launcher/launchersettings.h"

#include <gmock/gmock.h>

#include <fstream>

namespace {

using namespace std::string_literals;

TEST(LauncherSettings, AreReadInEveryVersionAndBecomeOptions) {
    const std::string path = std::getenv("XDG_DATA_HOME") + "/launcher.settings"s;
    const std::string size = "\x20\3\0\0\x58\2\0\0"s; // 800 x 600
    const struct {
        std::string mBytes;
        LauncherSettings mSettings;
    } cases[] = {
        {"\1\0\0\0"s + size + "\1", {800, 600, true, 4, true}},
        {"\2\0\0\0"s + size + "\0\x09\0\0\0"s, {800, 600, false, 4, true}},
        {"\4\0\0\0"s + size + "\1\1\0\0\0\0"s, {}},
        {"\3\0\0\0"s + size, {}},
        {"\3\0\0\0"s + size + "\1\1\0\0\0\0"s, {800, 600, true, 1, false}},
    };
    LauncherSettings settings;
    for (const auto& test : cases) {
        std::ofstream(path, std::ios::binary) << test.mBytes;
        settings = {};
        SerializeLauncherSettings(path.c_str(), &settings, false);
        EXPECT_EQ(settings, test.mSettings) << &test - cases;
    }

    std::remove(path.c_str());
    ASSERT_TRUE(SerializeLauncherSettings(path.c_str(), &settings, true));
    std::ifstream file(path, std::ios::binary);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), cases[4].mBytes);
    EXPECT_EQ(settings.GetOptions(), " -skiplauncher -windowsize 800 600 -rendersize 800 600 -gfx_quality 1");
}

TEST(LauncherSettings, OfferSmallerResolutionsInTheShapeOfTheDisplay) {
    const KZArray<KZDisplayMode> cases[] = {
        {{1366, 768}, {960, 540}, {1280, 720}},
        {{1920, 1200}, {960, 600}, {1280, 800}, {1600, 1000}},
        {{800, 600}},
    };
    for (const KZArray<KZDisplayMode>& expected : cases) {
        KZArray<KZDisplayMode> modes = {expected[0]};
        AddSmallerResolutions(&modes);
        EXPECT_THAT(modes, testing::UnorderedElementsAreArray(expected));
    }
}

} // namespace
