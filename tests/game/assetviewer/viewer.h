/*
 * Runs a test script as a coroutine inside a full game, and gives it access to the asset viewer.
 * RunViewer goes through RunMode, which appends the arguments for the mode, and SwitchTo holds the
 * script back until that mode is active and loaded. Send and IsModelShown ask the game manager for
 * the viewer, so they belong inside such a script.
 */
#pragma once

// What the tests of the asset viewer and of the example mode share. They run the whole game.

#include "engine/core/kzgamemanager.h"
#include "game/assetviewer/assetviewcameracomponent.h"
#include "game/assetviewer/assetviewmode.h"
#include "tests/game/gameplaymode/devices.h"
#include "tests/playerfolder.h"

#include <gmock/gmock.h>

#define EXPECT_AT(position, X, Y, Z) EXPECT_LT(((position)-KZVector3(X, Y, Z)).Length(), 0.01f)

inline GameScript SwitchTo(KZApplicationModeId id) {
    gpGameManager->SetPendingMode(id);
    KZApplicationMode* mode = gpGameManager->GetMode(id);
    co_await Until([mode] { return mode->IsActive() && mode->IsLoaded(); });
    co_await Frames(3);
}

// The script starts when the mode has loaded.
inline void RunMode(const char* mode, const std::function<GameScript()>& script,
                    std::vector<std::string> arguments = {}) {
    const TemporaryPlayerFolder folder;
    arguments.insert(arguments.end(), {"-mode", mode, "-dev", "1"});
    const auto run = [&script]() -> GameScript {
        co_await SwitchTo(gpGameManager->GetModeId());
        co_await script();
    };
    EXPECT_EQ(RunGame({.mArguments = arguments}, run), 0);
}

inline void RunViewer(const std::function<GameScript()>& script, std::vector<std::string> arguments = {}) {
    RunMode("AssetViewMode", script, std::move(arguments));
}

inline AssetViewMode& GetViewer() {
    return *static_cast<AssetViewMode*>(gpGameManager->GetMode(KZApplicationModeId::AssetView));
}

// Returns the reply.
inline std::string Send(const std::string& command) {
    const KZString line(("assetviewmode " + command).c_str());
    KZArray<KZString> words;
    line.Tokenize(" ", &words);
    // The parameters are what follows the first two words and their separators. Without parameters
    // that sum passes the end: "assetviewmode reset" has 19 characters, but 13 + 5 + 2 is 20, so
    // the length caps it.
    const KZString parameters =
        line.Mid(std::min(words[0].GetLength() + words[1].GetLength() + 2, line.GetLength()));
    return GetViewer().HandleDebugCommand(words[1], parameters, words).GetUtf8Ptr();
}

inline bool IsModelShown() {
    return GetViewer().GetModel().GetDrawable() != nullptr;
}
