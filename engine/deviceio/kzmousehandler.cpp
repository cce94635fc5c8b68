/*
 * Polls the mouse once a frame and turns raw counts into scaled motion and button changes.
 * RecordLook sees the counts before scaling, so playback applies the sensitivity of the current
 * run.
 */
#include "engine/deviceio/kzmousehandler.h"

#include "engine/deviceio/kzrecordedlook.h"

#include <algorithm>

void KZMouseHandler::Poll(f32 sensitivity) {
    host::window::MouseState mouse;
    mState.mIsValid =
        RecordLook(KZInputRecorder::Channel::Mouse, 3, mInput->ReadMouse(&mouse), &mouse, &mRecordedState);
    // The motion is cleared before the validity check, so an inactive window leaves no old
    // movement behind. The buttons keep their last known state instead.
    mState.mPreviousDelta = std::exchange(mState.mDelta, {});
    mState.mMoved = false;
    std::ranges::fill(mState.mChanged, false);
    if (!mState.mIsValid)
        return;

    // The cast drops the fraction. At a sensitivity of 0.5, one count gives a delta of 0, yet
    // mMoved is true because it tests the raw counts.
    const auto scale = [=](i32 counts) { return static_cast<i32>(static_cast<f32>(counts) * sensitivity); };
    mState.mMoved = mouse.mX || mouse.mY || mouse.mWheel;
    mState.mDelta = {scale(mouse.mX), scale(mouse.mY), scale(mouse.mWheel)};
    for (u32 i = 0; i < std::size(mState.mButtons); ++i) {
        const bool isDown = mouse.mButtons[i] != 0;
        mState.mChanged[i] = isDown != std::exchange(mState.mButtons[i], isDown);
    }
}
