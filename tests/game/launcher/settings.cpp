/*
 * Checks how the launcher's settings are read from and written to a binary file, how they mix with
 * the program's options, and which resolutions are offered beside the display's own. Tables pair
 * an input with the expected result. The writing check uses what the last file case has read, so
 * that case must stay last and valid.
 */
#include "game/launcher/launchersettings.h"

#include <gmock/gmock.h>

#include <fstream>

namespace {

using namespace std::string_literals;

TEST(LauncherSettings, AreReadInEveryVersionAndBecomeOptions) {
    const std::string path = std::getenv("XDG_DATA_HOME") + "/launcher.settings"s;
    const std::string size = "\x20\3\0\0\x58\2\0\0"s; // 800 x 600
    // The file holds a version, width and height, then windowed (one byte), quality (four) and
    // vertical sync (one). Version 1 stops after windowed and version 2 after quality, so the
    // expected rest does not come from the bytes. A quality of 9 comes back as 4. Version 4, or
    // version 3 cut short, gives the defaults.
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

TEST(LauncherSettings, BeginWithTheOptionsAndReplaceThem) {
    const LauncherSettings saved = {800, 600, false, 4, true};
    const struct {
        const char* mGiven;
        LauncherSettings mSettings;
    } cases[] = {
        {"", saved},
        {"-gfx_quality 0", {800, 600, false, 0, true}},
        {"-windowsize 1000 700", {1000, 700, true, 4, true}},
        {"-windowsize 1000 700 -FullScreen -vsync false", {1000, 700, false, 4, false}},
        {"-fullscreen -vsync true -gfx_quality 2", {800, 600, false, 2, true}},
    };
    // Differs from saved in all five fields, so none can pass by keeping its old value.
    const LauncherSettings chosen = {640, 480, true, 1, false};
    for (const auto& test : cases) {
        KZCommandLineArgs options;
        options.Initialize(test.mGiven);
        LauncherSettings settings = saved;
        settings.Read(options);
        EXPECT_EQ(settings, test.mSettings) << test.mGiven;

        options.Initialize(chosen.GetCommandLine(options));
        settings = {.mHasVSync = false}; // as without options
        settings.Read(options);
        EXPECT_EQ(settings, chosen) << options.GetCommandLineText().GetUtf8Ptr();
    }
    KZCommandLineArgs options;
    options.Initialize("-rendersize 320 180 -nomusic");
    // The given -rendersize is repeated at the end, behind the one that belongs to the chosen
    // window.
    EXPECT_EQ(chosen.GetCommandLine(options),
              "-rendersize 320 180 -nomusic -skiplauncher -windowsize 640 480 "
              "-rendersize 640 480 -gfx_quality 1 -rendersize 320 180");
}

TEST(LauncherSettings, OfferSmallerResolutionsInTheShapeOfTheDisplay) {
    const KZArray<KZDisplayMode> cases[] = {
        {{1366, 768}, {960, 540}, {1280, 720}},
        {{1920, 1200}, {960, 600}, {1280, 800}, {1600, 1000}},
        {{800, 600}},
    };
    for (const KZArray<KZDisplayMode>& expected : cases) {
        // Starts with the display's own mode alone. 1920 x 1200 gains three modes of 16:10, while
        // 800 x 600 gains none.
        KZArray<KZDisplayMode> modes = {expected[0]};
        AddSmallerResolutions(&modes);
        EXPECT_THAT(modes, testing::UnorderedElementsAreArray(expected));
    }
}

} // namespace
