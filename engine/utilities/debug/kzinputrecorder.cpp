/*
 * Carries input between the devices and a stream, one frame at a time. While recording, Serialize
 * appends bytes to a channel's buffer, and Update writes the frame's times and all buffers, then
 * empties them. During playback, Serialize hands out the bytes of the frame already loaded, and
 * Update loads the next one. Reading and writing share the same functions, which keeps the order
 * of the fields equal. A failure or the end of the data switches the state to Off, after which
 * Serialize leaves the caller's bytes alone.
 */
#include "engine/utilities/debug/kzinputrecorder.h"

#include "engine/threads/kzframeclock.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <cmath>

KZInputRecorder* gpInputRecorder = nullptr;

KZInputRecorder::KZInputRecorder(f32 seed) : mSeed(seed) {
    // Playback wins if both options are given.
    const bool isPlayback = gpCommandLineArgs->IsSpecified(KZOption::Playback);
    if (!isPlayback && !gpCommandLineArgs->IsSpecified(KZOption::Record))
        return;
    const KZFileName fileName =
        gpCommandLineArgs->GetParameter(isPlayback ? KZOption::Playback : KZOption::Record);
    if (!mStream.Open(fileName, !isPlayback))
        return;
    // The state must be set first, because SerializeHeader and SerializeFrame take their direction
    // from IsRecording.
    mState = isPlayback ? State::PlayingBack : State::Recording;
    // The first frame's time is needed before its Update.
    if (!SerializeHeader() || (isPlayback && !SerializeFrame()))
        End("is damaged");
}

KZInputRecorder::~KZInputRecorder() {
    if (IsRecording())
        End(mStream.Close() ? "is complete" : "could not be written");
}

void KZInputRecorder::Serialize(Channel channel, u8* bytes, u8 count) {
    constexpr u32 cMostBytes = 254;
    const u32 index = static_cast<u32>(channel);
    if (!KZ_ASSERT(index < cNumChannels, "Invalid input recording channel ( %u )!", index))
        return;
    Buffer& buffer = mBuffers[index];
    if (mState == State::Recording) {
        // The sum is an int and cannot wrap: 250 + 10 gives 260 and fails.
        if (!KZ_ASSERT(buffer.mCount + count <= cMostBytes, "Our input recording buffer is full!"))
            return;
        std::memcpy(buffer.mBytes + buffer.mCount, bytes, count);
        buffer.mCount += count;
    } else if (mState == State::PlayingBack) {
        if (!KZ_ASSERT(buffer.mPosition + count <= buffer.mCount,
                       "We tried to read in more than we had in our recording input buffer!"))
            return;
        std::memcpy(bytes, buffer.mBytes + buffer.mPosition, count);
        buffer.mPosition += count;
    }
}

void KZInputRecorder::Update() {
    if (mState == State::Recording) {
        mGameTime = gGameTime;
        mFrameDeltaTime = gFrameDeltaTime;
        // Flush every frame, so that the recording is complete up to a crash.
        if (!SerializeFrame() || !mStream.Flush())
            End("could not be written");
    } else if (mState == State::PlayingBack) {
        // Data that ends between two frames is a normal end. If it ends within a frame,
        // SerializeFrame fails instead.
        if (mStream.GetBytesLeft() == 0)
            End("is over");
        else if (!SerializeFrame())
            End("is damaged");
    }
}

bool KZInputRecorder::SerializeHeader() {
    constexpr u32 cVersion = 2;
    u32 version = cVersion;
    // A local takes the value, so that a header that fails leaves the given seed in place.
    f32 seed = mSeed;
    if (!mStream.SerializeBytes(&version, sizeof version, IsRecording()) || version != cVersion ||
        !mStream.SerializeBytes(&seed, sizeof seed, IsRecording()))
        return false;
    mSeed = seed;
    return true;
}

// Serialises the time and the input bytes of one frame.
bool KZInputRecorder::SerializeFrame() {
    const bool isWriting = IsRecording();
    if (!mStream.SerializeBytes(&mGameTime, sizeof mGameTime, isWriting) ||
        !mStream.SerializeBytes(&mFrameDeltaTime, sizeof mFrameDeltaTime, isWriting))
        return false;
    for (Buffer& buffer : mBuffers) {
        // The count goes first because it sets how many bytes follow. As a u8 it is at most 255,
        // the size of mBytes, so a damaged count cannot overrun the buffer. A frame without input
        // takes 15 bytes: 12 for the times and 3 for the counts.
        if (!mStream.SerializeBytes(&buffer.mCount, sizeof buffer.mCount, isWriting) ||
            !mStream.SerializeBytes(buffer.mBytes, buffer.mCount, isWriting))
            return false;
        buffer.mPosition = 0;
        // During playback the count stays, as the limit for Serialize.
        if (isWriting)
            buffer.mCount = 0;
    }
    // A frame lasts at most one second. An invalid time could make the game run fixed steps for ever.
    return std::isfinite(mGameTime) && mFrameDeltaTime >= 0.0f && mFrameDeltaTime <= 1.0f;
}

void KZInputRecorder::End(const char* reason) {
    KZLogPrintf(KZLogCategory::InputRecorder, KZLogLevel::Info, "The input recording %s.", reason);
    mState = State::Off;
}
