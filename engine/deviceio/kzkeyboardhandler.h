#pragma once

// The keyboard in this frame. The device manager polls it in the Update job, before anybody asks.

#include "engine/allocator/kzalloctoplevel.h"
#include "host/window/input.h"

#include <array>
#include <vector>

using KZKeyboardEvent = host::window::KeyEvent;

struct KZKeyboardState {
    using Keys = std::array<u8, host::window::cNumKeys>; // by scan code, not 0 for yes

    bool mIsValid = false; // false while the window is not active: nothing else counts then
    bool mAnyChanged = false;
    u32 mNumKeysDown = 0;
    Keys mKeys = {};
    Keys mChanged = {};
};

class KZKeyboardHandler {
public:
    explicit KZKeyboardHandler(host::window::Input* input) : mInput(input) {}

    void Poll();
    const KZKeyboardState& GetState() const { return mState; }
    // Every key that went down or up since the last frame, in its order; repeats do not count.
    const std::vector<KZKeyboardEvent>& GetEvents() const { return mEvents; }

    KZ_MEMORY(DeviceIO);

private:
    host::window::Input* mInput;
    KZKeyboardState mState;
    KZKeyboardState::Keys mRecordedKeys = {};
    std::vector<KZKeyboardEvent> mEvents;
};
