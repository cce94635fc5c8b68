#pragma once

// The gamepads' state in the current frame, and their rumble. The device manager polls them in the Update job
// before any other code reads them.

#include "engine/allocator/kzalloctoplevel.h"
#include "engine/math/kzvector.h"
#include "host/window/input.h"

constexpr u32 cNumGamepads = host::window::cNumPads;
constexpr f32 cStickDeadZone = 0.2f; // A resting stick trembles within it.

struct KZGamepadState {
    static constexpr u32 cNumButtons = 16; // in the order of their input codes
    static constexpr u32 cNumSticks = 2;   // left, right

    // A value in the current and the previous frame.
    template <class T>
    struct Tracked {
        T mNow = {};
        T mBefore = {};
        bool mHasChanged = false;
        f32 mChangeTime = 0.0f; // game time
    };
    struct Stick {
        KZVector2 mDirection; // a unit vector, or 0 when centred; up is positive
        f32 mMagnitude = 0.0f;
    };

    // The length runs from 0 at the edge of the dead zone to 1.
    KZVector2 GetStick(u32 stick, f32 deadZone) const;
    KZVector2 GetPreviousStick(u32 stick, f32 deadZone) const;

    bool mIsConnected = false;
    bool mHasChanged = false;           // without what resting sticks do
    Tracked<f32> mButtons[cNumButtons]; // 0 or 1; triggers also have the values in between
    Tracked<Stick> mSticks[cNumSticks];
    Tracked<f32> mDpad = {-1.0f, -1.0f}; // a fraction of a turn clockwise from up, or -1 for none
};

class KZGamepadHandler {
public:
    virtual ~KZGamepadHandler() = default;
    virtual void Poll(f32 deltaTime) = 0;
    // Counts the connected pads, even while the window is inactive.
    virtual u32 GetNumPads() const = 0;

    // Asserts and returns null if the index is 4 or more.
    const KZGamepadState* GetPadState(u32 pad) const;
    // `motors` holds the slow motor's speed in its high 16 bits and the fast motor's in its low 16. Call this
    // in the Update job.
    void SetVibration(u32 pad, u32 motors, f32 seconds);

    KZ_MEMORY(DeviceIO);

protected:
    struct Vibration {
        u32 mMotors = 0;
        f32 mSecondsLeft = 0.0f;
    };
    KZGamepadState mPads[cNumGamepads];
    Vibration mVibrations[cNumGamepads];
};

// Handles all gamepads that SDL supports.
class KZXboxGamepadHandler : public KZGamepadHandler {
public:
    explicit KZXboxGamepadHandler(host::window::Input* input) : mInput(input) {}
    void Poll(f32 deltaTime) override;
    u32 GetNumPads() const override;

private:
    void UpdateVibration(u32 pad, f32 deltaTime);

    host::window::Input* mInput;
    host::window::PadState mRecordedStates[cNumGamepads];
};

// Handles the Steam client's gamepads. This platform has no client, so there are none.
class KZSteamGamepadHandler : public KZGamepadHandler {
public:
    KZSteamGamepadHandler();
    void Poll(f32 /*deltaTime*/) override {}
    u32 GetNumPads() const override { return 0; }
};
