#pragma once

// The whole game on a thread of its own, for a caller that cannot be a script itself, such as a fuzzer. The game
// stands still between two scripts, and writes no log.

#include "tests/play/gamedriver.h"

#include <semaphore>
#include <thread>

class BackgroundGame {
public:
    explicit BackgroundGame(GameOptions options = {});
    ~BackgroundGame() { Run(nullptr); }

    // Returns when the script has ended. The program is aborted if the game ends first.
    void Run(std::function<GameScript()> script);

private:
    GameScript Serve();

    std::function<GameScript()> mScript;
    std::binary_semaphore mGamesTurn{0}, mCallersTurn{0};
    std::jthread mThread;
};
