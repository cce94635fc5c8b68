#pragma once

// A player who does anything at any time. Part of its input is noise, and part has an aim, such as a control or a
// pad, so that it gets through the menus and deep into the missions. README.md beside this file tells more.

#include "tests/play/gamedriver.h"

#include <map>

struct RandomStyle {
    u32 mSeed = 1;
    // Otherwise assets load at their own pace, sound is mixed and the window is resized.
    bool mIsRepeatable = true;
    bool mHasRival = false; // Another random player is on the network.
    u32 mDrawnPercent = 0;  // of the frames
    bool mIsVerbose = false;
};

// How often each thing was reached, such as "screens Credits" or "ends Landfall:won".
using Tally = std::map<std::string, u32>;

// Plays until the function, which is called once a frame, returns false. It fails an assertion when it is stuck.
GameScript PlayAtRandom(RandomStyle style, Tally* tally, std::function<bool()> onFrame);
