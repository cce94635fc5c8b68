#include "engine/deviceio/kzkeyboardhandler.h"

#include "engine/deviceio/kzrecordedlook.h"

namespace {

constexpr auto cChannel = KZInputRecorder::Channel::Keyboard;
constexpr u8 cUnchangedMark = 3;

// Stores the number of keys that are down, followed by their scan codes.
void SerializeKeys(KZKeyboardState::Keys* keys) {
    KZKeyboardState::Keys codes = {};
    u8 count = 0;
    for (u32 code = 0; code < keys->size(); ++code) {
        if ((*keys)[code])
            codes[count++] = static_cast<u8>(code);
    }
    gpInputRecorder->Serialize(cChannel, &count, 1);
    gpInputRecorder->Serialize(cChannel, codes.data(), count);
    keys->fill(0);
    for (u32 i = 0; i < count; ++i)
        (*keys)[codes[i]] = 1;
}

} // namespace

void KZKeyboardHandler::Poll(bool isTyping) {
    KZKeyboardState::Keys keys;
    const bool isRead = mInput->ReadKeys(keys.data(), &mEvents);
    mState.mIsValid = RecordLook(cChannel, cUnchangedMark, isRead, &keys, &mRecordedKeys, &SerializeKeys);
    // Recordings store only the key states, so events are derived from their changes while recording or
    // playing back.
    if (IsRecorderAtWork())
        mEvents.clear();
    mState.mAnyChanged = mState.mIsValid && keys != mState.mKeys;
    if (!mState.mIsValid)
        return;

    mState.mNumKeysDown = 0;
    for (u32 code = 0; code < keys.size(); ++code) {
        mState.mChanged[code] = keys[code] != mState.mKeys[code];
        mState.mNumKeysDown += keys[code];
        if (mState.mChanged[code] && IsRecorderAtWork())
            mEvents.push_back({static_cast<u8>(code), keys[code] != 0});
    }
    mState.mKeys = keys;
    for (const KZKeyboardEvent& event : mEvents) {
        if (event.mIsDown)
            mState.mIsTyped[event.mScanCode] = isTyping;
    }
}
