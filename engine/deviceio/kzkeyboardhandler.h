#pragma once

// The keyboard's state in the current frame. The device manager polls it in the Update job before any other
// code reads it.

#include "engine/allocator/kzalloctoplevel.h"
#include "host/window/input.h"

#include <array>
#include <vector>

using KZKeyboardEvent = host::window::KeyEvent;

struct KZKeyboardState {
    using Keys = std::array<u8, host::window::cNumKeys>; // indexed by scan code; non-zero means true

    bool mIsValid = false; // false while the window is inactive, and the rest is then meaningless
    bool mAnyChanged = false;
    u32 mNumKeysDown = 0;
    Keys mKeys = {};
    Keys mChanged = {};
    // Keys that the player pressed while typing. They mean nothing else until they are pressed again.
    Keys mIsTyped = {};

    bool IsDown(u8 scanCode) const { return mIsValid && mKeys[scanCode] && !mIsTyped[scanCode]; }
};

class KZKeyboardHandler {
public:
    explicit KZKeyboardHandler(host::window::Input* input) : mInput(input) {}

    // The argument tells whether a text field may have received the keys that were pressed since the last poll.
    void Poll(bool isTyping);
    const KZKeyboardState& GetState() const { return mState; }
    // Returns every key press and release since the last frame, in order. Auto-repeats are left out.
    const std::vector<KZKeyboardEvent>& GetEvents() const { return mEvents; }

    KZ_MEMORY(DeviceIO);

private:
    host::window::Input* mInput;
    KZKeyboardState mState;
    KZKeyboardState::Keys mRecordedKeys = {};
    std::vector<KZKeyboardEvent> mEvents;
};
