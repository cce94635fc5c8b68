#include "engine/browser/kzbrowsersystem.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

namespace {

namespace fs = std::filesystem;

TEST(Browser, LeavesItsPagesOnlyByClickedWebLinks) {
    // A stand-in for the user's browser notes what it is given.
    const fs::path folder = std::getenv("XDG_DATA_HOME");
    std::ofstream(folder / "xdg-open") << "#!/bin/sh\necho \"$1\" >>" << folder / "opened"
                                       << "\n";
    fs::permissions(folder / "xdg-open", fs::perms::owner_all);
    setenv("PATH", folder.c_str(), 1);

    KZBrowserClientHandler handler;
    EXPECT_FALSE(handler.OnBeforeBrowse("https://anywhere.example/", true));
    handler.mFilterNavigation = true;
    handler.mAllowedUrls = {{"file:///page.html", true}, {"/manual/", false}};
    EXPECT_TRUE(handler.OnBeforeBrowse("https://switched-off.example/", true));
    handler.mOpenOthersExternally = true;
    const struct {
        const char* mUrl;
        bool mIsClicked;
        bool mIsCancelled;
    } cases[] = {
        {"file:///page.html", false, false},         {"file:///page.html#story", true, false},
        {"file:///manual/towers.html", true, false}, {"file:///etc/passwd#/manual/", true, true},
        {"file:///page.html.desktop", true, true},   {"ssh://elsewhere.example", true, true},
        {"https://by-script.example/", false, true}, {"https://clicked.example/$(id);a b", true, true},
    };
    for (const auto& test : cases)
        EXPECT_EQ(handler.OnBeforeBrowse(test.mUrl, test.mIsClicked), test.mIsCancelled) << test.mUrl;

    std::string opened;
    for (u32 i = 0; i < 1000 && opened.find("clicked") == opened.npos; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        std::ifstream file(folder / "opened");
        opened.assign(std::istreambuf_iterator<char>(file), {});
    }
    EXPECT_EQ(opened, "https://clicked.example/$(id);a b\n");
}

} // namespace
