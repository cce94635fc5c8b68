#pragma once

// Passes the player's input from the window's thread, which receives it, to the game's thread, which polls it
// once per frame. Nothing between two polls is lost. Motion accumulates, and each poll reports at most one
// change of each button, so a press and its release are seen one after the other.
//
// While the window is inactive, nothing can be read and all buttons count as released.

#include "host/types.h"

#include <mutex>
#include <vector>

namespace host::window {

constexpr u32 cNumKeys = 256; // keys are indexed by scan code (see key.h)
constexpr u32 cNumPads = 4;

struct KeyEvent {
    u8 mScanCode;
    bool mIsDown;

    bool operator==(const KeyEvent&) const = default;
};

// Recordings store MouseState and PadState in exactly this layout.
struct MouseState {
    i32 mX = 0, mY = 0, mWheel = 0; // since the last poll; one wheel notch is 120, and up is positive
    u8 mButtons[4] = {};            // left, right, middle, and one more

    bool operator==(const MouseState&) const = default;
};
struct PadState {
    u32 mUnused = 0;  // only keeps the recorded layout
    u16 mButtons = 0; // a mask of PadButton values
    u8 mLeftTrigger = 0, mRightTrigger = 0;
    i16 mLeftX = 0, mLeftY = 0, mRightX = 0, mRightY = 0; // right and up are positive

    bool operator==(const PadState&) const = default;
};

enum PadButton : u16 {
    cPadUp = 0x0001,
    cPadDown = 0x0002,
    cPadLeft = 0x0004,
    cPadRight = 0x0008,
    cPadStart = 0x0010,
    cPadBack = 0x0020,
    cPadLeftStick = 0x0040,
    cPadRightStick = 0x0080,
    cPadLeftShoulder = 0x0100,
    cPadRightShoulder = 0x0200,
    cPadA = 0x1000,
    cPadB = 0x2000,
    cPadX = 0x4000,
    cPadY = 0x8000,
};

// Speeds of the two motors of a pad.
struct Rumble {
    u16 mLow = 0, mHigh = 0;

    bool operator==(const Rumble&) const = default;
};

// Buttons that one thread sets and another polls. Each poll reports at most one change of each button.
template <u32 Count>
class ButtonLatch {
public:
    void Set(u32 button, bool isDown) {
        if (mIsDown[button] == isDown)
            return;
        mIsDown[button] = isDown;
        // When the queue is full, a further change cancels the previous one.
        u8& unseen = mUnseen[button];
        unseen = static_cast<u8>(unseen < cMostUnseen ? unseen + 1 : unseen - 1);
    }
    void ReleaseAll() {
        for (u32 i = 0; i < Count; ++i)
            Set(i, false);
    }
    void Look(u8* states) {
        for (u32 i = 0; i < Count; ++i) {
            const u8 change = mUnseen[i] > 0;
            mUnseen[i] = static_cast<u8>(mUnseen[i] - change);
            mShown[i] ^= change;
            states[i] = mShown[i];
        }
    }

private:
    static constexpr u8 cMostUnseen = 4; // enough for a double click

    bool mIsDown[Count] = {};
    u8 mUnseen[Count] = {}; // changes that no poll has reported yet
    u8 mShown[Count] = {};
};

class Input {
public:
    // The window's thread calls these.
    void SetActive(bool isActive);
    void SetKey(u8 scanCode, bool isDown);
    void SetMouseButton(u32 button, bool isDown);
    void MoveMouse(i32 x, i32 y);
    void TurnWheel(i32 amount);
    void SetPad(u32 pad, const PadState& state);
    void RemovePad(u32 pad);
    Rumble GetRumble(u32 pad) const;

    // The game's thread calls these. They return false if there is nothing to read. Even then, ReadKeys
    // returns all events since the last poll.
    bool ReadKeys(u8* keys, std::vector<KeyEvent>* events);
    bool ReadMouse(MouseState* mouse);
    bool ReadPad(u32 pad, PadState* state);
    void SetRumble(u32 pad, Rumble rumble);
    // Also counts pads that cannot be read because the window is inactive.
    u32 CountPads() const;

private:
    struct Pad {
        bool mIsConnected = false;
        PadState mState; // its buttons are not used
        ButtonLatch<16> mButtons;
        Rumble mRumble;
    };

    mutable std::mutex mLock;
    bool mIsActive = false;
    ButtonLatch<cNumKeys> mKeys;
    std::vector<KeyEvent> mKeyEvents;
    MouseState mMotion; // its buttons are not used
    ButtonLatch<4> mMouseButtons;
    Pad mPads[cNumPads];
};

} // namespace host::window
