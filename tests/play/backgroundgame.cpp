/*
 * Runs the game on a second thread and passes the turn back and forth with two semaphores, so that
 * the caller and the game never work at once. Serve takes one script after another from Run, and
 * an empty one ends the game.
 */
#include "tests/play/backgroundgame.h"

#include "engine/utilities/debug/kzlog.h"

#include <cstdio>

BackgroundGame::BackgroundGame(GameOptions options) {
    options.mArguments.push_back("-noflythrough");
    mThread = std::jthread([this, options] {
        const int status = RunGame(options, [this] { return Serve(); });
        if (status != 0) {
            std::fprintf(stderr, "ERROR: The game has ended by itself, with status %d.\n", status);
            std::abort();
        }
        // Serve does not give the turn back after an empty script, so the last Run would wait
        // forever without this.
        mCallersTurn.release();
    });
    mCallersTurn.acquire();
}

void BackgroundGame::Run(std::function<GameScript()> script) {
    mScript = std::move(script);
    mGamesTurn.release();
    mCallersTurn.acquire();
}

GameScript BackgroundGame::Serve() {
    for (const char* listener : {"Screen", "Debugger", "File"})
        gpLog->RemoveListener(listener);
    for (;;) {
        mCallersTurn.release();
        mGamesTurn.acquire();
        if (!mScript)
            co_return;
        co_await mScript();
    }
}
