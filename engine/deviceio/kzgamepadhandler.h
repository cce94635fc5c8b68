#pragma once

// The gamepads in this frame, and how they rumble. The device manager polls them in the Update job, before
// anybody asks.

#include "engine/allocator/kzalloctoplevel.h"
#include "engine/math/kzvector.h"
#include "host/window/input.h"

constexpr u32 cNumGamepads = host::window::cNumPads;

struct KZGamepadState {
    static constexpr u32 cNumButtons = 16; // in the order of their input codes
    static constexpr u32 cNumSticks = 2;   // left, right

    // A value of this frame and the one before.
    template <class T>
    struct Tracked {
        T mNow = {};
        T mBefore = {};
        bool mHasChanged = false;
        f32 mChangeTime = 0.0f; // game time
    };
    struct Stick {
        KZVector2 mDirection; // of length 1, or 0 in the middle; up is positive
        f32 mMagnitude = 0.0f;
    };

    // From 0 at the edge of the dead zone to 1.
    KZVector2 GetStick(u32 stick, f32 deadZone) const;
    KZVector2 GetPreviousStick(u32 stick, f32 deadZone) const;

    bool mIsConnected = false;
    bool mHasChanged = false;
    Tracked<f32> mButtons[cNumButtons]; // 0 or 1, and all between for the triggers
    Tracked<Stick> mSticks[cNumSticks];
    Tracked<f32> mDpad = {-1.0f, -1.0f}; // direction as a part of a turn, clockwise from up; -1 for none
};

class KZGamepadHandler {
public:
    virtual ~KZGamepadHandler() = default;
    virtual void Poll(f32 deltaTime) = 0;
    virtual u32 GetNumPads() const = 0;

    // Null for a number of 4 or more.
    const KZGamepadState* GetPadState(u32 pad) const;
    // The speed of the slow motor in the high 16 bits, that of the fast one in the low 16. In the Update job.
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

// All pads that SDL knows.
class KZXboxGamepadHandler : public KZGamepadHandler {
public:
    explicit KZXboxGamepadHandler(host::window::Input* input) : mInput(input) {}
    void Poll(f32 deltaTime) override;
    u32 GetNumPads() const override; // those connected

private:
    void UpdateVibration(u32 pad, f32 deltaTime);

    host::window::Input* mInput;
    host::window::PadState mRecordedStates[cNumGamepads];
};

// Pads of the Steam client. There is no client for this system, so there are none.
class KZSteamGamepadHandler : public KZGamepadHandler {
public:
    KZSteamGamepadHandler();
    void Poll(f32 /*deltaTime*/) override {}
    u32 GetNumPads() const override { return 0; }
};
