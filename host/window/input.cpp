#include "host/window/input.h"

#include <algorithm>
#include <utility>

namespace host::window {

void Input::SetActive(bool isActive) {
    const std::lock_guard lock(mLock);
    mIsActive = isActive;
    mMotion = {};
    if (isActive)
        return;
    mKeys.ReleaseAll();
    mMouseButtons.ReleaseAll();
    for (Pad& pad : mPads) {
        pad.mState = {};
        pad.mButtons.ReleaseAll();
    }
}

void Input::SetKey(u8 scanCode, bool isDown) {
    const std::lock_guard lock(mLock);
    mKeys.Set(scanCode, isDown);
    mKeyEvents.push_back({scanCode, isDown});
}

void Input::SetMouseButton(u32 button, bool isDown) {
    const std::lock_guard lock(mLock);
    mMouseButtons.Set(button, isDown);
}

void Input::MoveMouse(i32 x, i32 y) {
    const std::lock_guard lock(mLock);
    mMotion.mX += x;
    mMotion.mY += y;
}

void Input::TurnWheel(i32 amount) {
    const std::lock_guard lock(mLock);
    mMotion.mWheel += amount;
}

void Input::SetPad(u32 index, const PadState& state) {
    const std::lock_guard lock(mLock);
    Pad& pad = mPads[index];
    pad.mIsConnected = true;
    pad.mState = state;
    for (u32 i = 0; i < 16; ++i)
        pad.mButtons.Set(i, state.mButtons >> i & 1);
}

void Input::RemovePad(u32 index) {
    const std::lock_guard lock(mLock);
    mPads[index] = {};
}

Rumble Input::GetRumble(u32 pad) const {
    const std::lock_guard lock(mLock);
    return mPads[pad].mRumble;
}

bool Input::ReadKeys(u8* keys, std::vector<KeyEvent>* events) {
    const std::lock_guard lock(mLock);
    events->clear();
    std::swap(*events, mKeyEvents);
    if (mIsActive)
        mKeys.Look(keys);
    return mIsActive;
}

bool Input::ReadMouse(MouseState* mouse) {
    const std::lock_guard lock(mLock);
    if (!mIsActive)
        return false;
    *mouse = std::exchange(mMotion, {});
    mMouseButtons.Look(mouse->mButtons);
    return true;
}

bool Input::ReadPad(u32 index, PadState* state) {
    const std::lock_guard lock(mLock);
    Pad& pad = mPads[index];
    if (!mIsActive || !pad.mIsConnected)
        return false;
    u8 buttons[16];
    pad.mButtons.Look(buttons);
    *state = pad.mState;
    state->mButtons = 0;
    for (u32 i = 0; i < 16; ++i)
        state->mButtons |= static_cast<u16>(buttons[i] << i);
    return true;
}

void Input::SetRumble(u32 pad, Rumble rumble) {
    const std::lock_guard lock(mLock);
    mPads[pad].mRumble = rumble;
}

u32 Input::CountPads() const {
    const std::lock_guard lock(mLock);
    return static_cast<u32>(std::ranges::count(mPads, true, &Pad::mIsConnected));
}

} // namespace host::window
