#pragma once

// The mouse's state in the current frame. The device manager polls it in the Update job before any other code
// reads it.

#include "engine/allocator/kzalloctoplevel.h"
#include "host/window/input.h"

#include <algorithm>

struct KZMouseState {
    struct Motion {
        i32 mX = 0, mY = 0; // down is positive
        i32 mWheel = 0;     // 120 per notch; up is positive
    };

    bool HasChanged() const { return mMoved || std::ranges::count(mChanged, true) > 0; }

    bool mIsValid = false; // false while the window is inactive, when there is no motion either
    bool mMoved = false;   // includes the wheel
    Motion mDelta;
    Motion mPreviousDelta;
    bool mButtons[4] = {}; // left, right, middle, and one more
    bool mChanged[4] = {};
};

class KZMouseHandler {
public:
    explicit KZMouseHandler(host::window::Input* input) : mInput(input) {}

    void Poll(f32 sensitivity);
    const KZMouseState& GetState() const { return mState; }

    KZ_MEMORY(DeviceIO);

private:
    host::window::Input* mInput;
    KZMouseState mState;
    host::window::MouseState mRecordedState;
};
