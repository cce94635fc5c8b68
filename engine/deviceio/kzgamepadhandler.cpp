#include "engine/deviceio/kzgamepadhandler.h"

#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzrecordedlook.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <algorithm>
#include <iterator>

using host::window::PadState;

namespace {

// The buttons are in the order of their input codes. The codes of the two triggers lie among them.
constexpr u16 cButtonBits[] = {host::window::cPadA,
                               host::window::cPadB,
                               host::window::cPadX,
                               host::window::cPadY,
                               host::window::cPadLeftShoulder,
                               host::window::cPadRightShoulder,
                               host::window::cPadBack,
                               host::window::cPadStart,
                               host::window::cPadLeftStick,
                               host::window::cPadRightStick,
                               0,
                               0,
                               host::window::cPadUp,
                               host::window::cPadDown,
                               host::window::cPadLeft,
                               host::window::cPadRight};
constexpr u32 cLeftTrigger = 10;
constexpr u32 cRightTrigger = 11;

constexpr f32 cStickStep = 0.005f; // smaller changes are noise

// This is indexed by the bits for left (1) and right (2), and then by those for up (1) and down (2). Opposite
// directions cancel out.
constexpr f32 cNoDirection = -1.0f;
constexpr f32 cDirections[4][4] = {{cNoDirection, 0.0f, 0.5f, cNoDirection},
                                   {0.75f, 0.875f, 0.625f, 0.75f},
                                   {0.25f, 0.125f, 0.375f, 0.25f},
                                   {cNoDirection, 0.0f, 0.5f, cNoDirection}};

KZVector2 ApplyStickDeadZone(const KZGamepadState::Stick& stick, f32 deadZone) {
    if (stick.mMagnitude <= deadZone)
        return {};
    return stick.mDirection * std::min((stick.mMagnitude - deadZone) / (1.0f - deadZone), 1.0f);
}

KZGamepadState::Stick MakeStick(i16 x, i16 y) {
    KZVector2 direction = KZVector2(x, y) / 32767.0f;
    const f32 magnitude = direction.Length();
    direction.Normalize();
    return {direction, magnitude};
}

bool IsFar(const KZGamepadState::Stick& a, const KZGamepadState::Stick& b) {
    return std::abs(a.mDirection.x - b.mDirection.x) > cStickStep ||
           std::abs(a.mDirection.y - b.mDirection.y) > cStickStep ||
           std::abs(a.mMagnitude - b.mMagnitude) > cStickStep;
}

template <class T>
void Track(KZGamepadState::Tracked<T>* value, T now, bool hasChanged) {
    value->mBefore = std::exchange(value->mNow, now);
    value->mHasChanged = hasChanged;
    if (hasChanged)
        value->mChangeTime = static_cast<f32>(gGameTime);
}

void Update(KZGamepadState* pad, const PadState& state) {
    pad->mHasChanged = false;
    for (u32 i = 0; i < KZGamepadState::cNumButtons; ++i) {
        const f32 now = i == cLeftTrigger                 ? static_cast<f32>(state.mLeftTrigger) / 255.0f
                        : i == cRightTrigger              ? static_cast<f32>(state.mRightTrigger) / 255.0f
                        : state.mButtons & cButtonBits[i] ? 1.0f
                                                          : 0.0f;
        Track(&pad->mButtons[i], now, now != pad->mButtons[i].mNow);
        pad->mHasChanged |= pad->mButtons[i].mHasChanged;
    }

    const KZGamepadState::Stick sticks[] = {MakeStick(state.mLeftX, state.mLeftY),
                                            MakeStick(state.mRightX, state.mRightY)};
    for (u32 i = 0; i < KZGamepadState::cNumSticks; ++i) {
        Track(&pad->mSticks[i], sticks[i], IsFar(sticks[i], pad->mSticks[i].mNow));
        pad->mHasChanged |= pad->mSticks[i].mHasChanged && sticks[i].mMagnitude > cStickDeadZone;
    }

    const f32 direction = cDirections[state.mButtons >> 2 & 3][state.mButtons & 3];
    Track(&pad->mDpad, direction, direction != pad->mDpad.mNow);
}

} // namespace

KZVector2 KZGamepadState::GetStick(u32 stick, f32 deadZone) const {
    if (!KZ_ASSERT(stick < cNumSticks, "Invalid stickNumber"))
        return {};
    return ApplyStickDeadZone(mSticks[stick].mNow, deadZone);
}

KZVector2 KZGamepadState::GetPreviousStick(u32 stick, f32 deadZone) const {
    if (!KZ_ASSERT(stick < cNumSticks, "Invalid stickNumber"))
        return {};
    return ApplyStickDeadZone(mSticks[stick].mBefore, deadZone);
}

const KZGamepadState* KZGamepadHandler::GetPadState(u32 pad) const {
    return KZ_ASSERT(pad < cNumGamepads, "Invalid game pad index: %d", pad) ? &mPads[pad] : nullptr;
}

void KZGamepadHandler::SetVibration(u32 pad, u32 motors, f32 seconds) {
    if (KZ_ASSERT(pad < cNumGamepads, "Invalid game pad index: %d", pad))
        mVibrations[pad] = {motors, seconds};
}

void KZXboxGamepadHandler::Poll(f32 deltaTime) {
    for (u32 i = 0; i < cNumGamepads; ++i) {
        KZGamepadState& pad = mPads[i];
        PadState state;
        pad.mIsConnected = RecordLook(KZInputRecorder::Channel::Gamepads, 2, mInput->ReadPad(i, &state),
                                      &state, &mRecordedStates[i]);
        ::Update(&pad, pad.mIsConnected ? state : PadState());
        if (pad.mIsConnected && gpCommandLineArgs->IsSpecified(KZOption::Stress)) {
            pad.mButtons[0] = {1.0f, 0.0f, true, static_cast<f32>(gGameTime)};
            pad.mHasChanged = true;
        }
        UpdateVibration(i, deltaTime);
    }
}

void KZXboxGamepadHandler::UpdateVibration(u32 pad, f32 deltaTime) {
    Vibration& vibration = mVibrations[pad];
    if (vibration.mSecondsLeft > 0.0f)
        vibration.mSecondsLeft -= deltaTime;
    else
        vibration.mMotors = 0;
    mInput->SetRumble(pad, {static_cast<u16>(vibration.mMotors >> 16), static_cast<u16>(vibration.mMotors)});
}

u32 KZXboxGamepadHandler::GetNumPads() const {
    // A recording contains only the pads that could be read.
    return IsRecorderAtWork()
               ? static_cast<u32>(std::ranges::count(mPads, true, &KZGamepadState::mIsConnected))
               : mInput->CountPads();
}

KZSteamGamepadHandler::KZSteamGamepadHandler() {
    KZLogPrintf(KZLogCategory::Input, KZLogLevel::Warning,
                "Failed to initialize Steam-- Steam Controller will not work");
}
