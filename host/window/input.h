#pragma once

// What the player's hands do, between the window's thread, which hears of it, and the game's, which looks
// once a frame. Nothing between two looks is missed: motion adds up, and of each button a look shows the next
// change only, so that a press and its release are seen one after the other.
//
// While the window is not active nothing can be read, and everything that was held has been let go.

#include "host/types.h"

#include <mutex>
#include <vector>

namespace host::window {

constexpr u32 cNumKeys = 256; // by scan code, see key.h
constexpr u32 cNumPads = 4;

struct KeyEvent {
    u8 mScanCode;
    bool mIsDown;

    bool operator==(const KeyEvent&) const = default;
};

// These two have the form in which recordings hold them.
struct MouseState {
    i32 mX = 0, mY = 0, mWheel = 0; // since the last look; a notch of the wheel is 120, up is positive
    u8 mButtons[4] = {};            // left, right, middle, and one more

    bool operator==(const MouseState&) const = default;
};
struct PadState {
    u32 mUnused = 0;  // a running number in recordings of other makes
    u16 mButtons = 0; // PadButton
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

// Buttons that one side sets and the other looks at now and then. Each look shows one change of each at most.
template <u32 Count>
class ButtonLatch {
public:
    void Set(u32 button, bool isDown) {
        if (mIsDown[button] == isDown)
            return;
        mIsDown[button] = isDown;
        // A change too many undoes the one before it.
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
    static constexpr u8 cMostUnseen = 4; // a double click

    bool mIsDown[Count] = {};
    u8 mUnseen[Count] = {}; // changes that no look has shown yet
    u8 mShown[Count] = {};
};

class Input {
public:
    // From the window's thread.
    void SetActive(bool isActive);
    void SetKey(u8 scanCode, bool isDown);
    void SetMouseButton(u32 button, bool isDown);
    void MoveMouse(i32 x, i32 y);
    void TurnWheel(i32 amount);
    void SetPad(u32 pad, const PadState& state);
    void RemovePad(u32 pad);
    Rumble GetRumble(u32 pad) const;

    // From the game's. False when there is nothing to be read. The events are all that came since the last
    // look, also then.
    bool ReadKeys(u8* keys, std::vector<KeyEvent>* events);
    bool ReadMouse(MouseState* mouse);
    bool ReadPad(u32 pad, PadState* state);
    void SetRumble(u32 pad, Rumble rumble);

private:
    struct Pad {
        bool mIsConnected = false;
        PadState mState; // but for the buttons
        ButtonLatch<16> mButtons;
        Rumble mRumble;
    };

    mutable std::mutex mLock;
    bool mIsActive = false;
    ButtonLatch<cNumKeys> mKeys;
    std::vector<KeyEvent> mKeyEvents;
    MouseState mMotion; // but for the buttons
    ButtonLatch<4> mMouseButtons;
    Pad mPads[cNumPads];
};

} // namespace host::window
