/*
 * Checks which navigations the client handler cancels and which of these it passes on to the
 * user's browser. A script on PATH stands in for that browser and writes to a text file, which the
 * test polls because the script runs on its own. Filtering and opening are switched on one after
 * the other, and a failing program is tried last.
 */
#include "engine/browser/kzbrowsersystem.h"

#include "tests/files.h"
#include "tests/waituntil.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

TEST(Browser, LeavesItsPagesOnlyByClickedWebLinks) {
    // This script takes the place of the user's browser. It records its argument, unless it has inherited our file.
    const TemporaryFolder folder;
    // F_DUPFD leaves the copy open across exec, so a child inherits it unless the launching code
    // prevents that.
    const int ours = fcntl(STDIN_FILENO, F_DUPFD, 100);
    WriteFile(folder / "xdg-open", "#!/bin/sh\n[ -e /proc/$$/fd/" + std::to_string(ours) +
                                       " ] || echo \"$1\" >>" + (folder / "opened").string() + "\n");
    fs::permissions(folder / "xdg-open", fs::perms::owner_all);
    setenv("PATH", folder.GetPath().c_str(), 1);

    KZBrowserClientHandler handler;
    EXPECT_FALSE(handler.OnBeforeBrowse("https://anywhere.example/", true));
    handler.mFilterNavigation = true;
    // With true the address must be the same up to any #. With false the text is looked for, but
    // not behind a #, as the case of /etc/passwd shows.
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

    EXPECT_TRUE(WaitUntil([&] { return ReadFile(folder / "opened").ends_with('\n'); }));
    // The address arrives as one argument that no shell has expanded, and the other cancelled ones
    // are not in the file.
    EXPECT_EQ(ReadFile(folder / "opened"), "https://clicked.example/$(id);a b\n");
    close(ours);

    // Without any program for the address, xdg-open ends with this status.
    WriteFile(folder / "xdg-open", "#!/bin/sh\nexit 3\n");
    std::atomic<bool> hasFailed = false;
    EXPECT_TRUE(host::browser::OpenWithDefaultProgram("/logs", [&] { hasFailed = true; }));
    EXPECT_TRUE(WaitUntil([&] { return hasFailed.load(); }));
}

} // namespace
