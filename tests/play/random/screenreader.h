#pragma once

// Tells the random player what is on the screen.

#include "engine/ui/kzflash.h"
#include "host/window/window.h"

#include <string>
#include <vector>

struct ShownScene {
    std::string mName;
    std::string mLayer;

    bool IsModal() const { return mLayer == "UIOverlay" || mLayer == "System" || mLayer == "FullScreen"; }
};

struct ShownControl {
    host::window::Point mPixel; // somewhere on it
    std::string mLabel;         // untranslated, or "-" for a control that is no plain button
    bool mIsDefault = false;
};

class ScreenReader {
public:
    ScreenReader();

    // From the back to the front.
    std::vector<ShownScene> GetScenes() const;
    // The place is where each control is to be pointed at, from 0 at its left to 1 at its right.
    std::vector<ShownControl> GetControls(const std::string& sceneName, f32 place) const;

private:
    KZFlashValue mListScenes;
    KZFlashValue mListControls;
};
