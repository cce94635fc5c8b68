#pragma once

// How the devices pass what they read through the input recorder, so that a recorded run can be played back.

#include "engine/utilities/debug/kzinputrecorder.h"

inline bool IsRecorderAtWork() {
    return gpInputRecorder->IsRecording() || gpInputRecorder->IsPlayingBack();
}

// One look at a device. While recording it keeps a mark, and the state when that is another than the last
// one; while playing back it gives what was kept then. Returns whether there was something to be read.
template <class State, class SerializeState>
bool RecordLook(KZInputRecorder::Channel channel, u8 unchangedMark, bool isRead, State* state,
                State* lastState, SerializeState&& serializeState) {
    constexpr u8 cNewMark = 0;
    constexpr u8 cNothingMark = 1;
    if (!IsRecorderAtWork())
        return isRead;
    u8 mark = !isRead ? cNothingMark : *state == *lastState ? unchangedMark : cNewMark;
    gpInputRecorder->Serialize(channel, &mark, 1);
    if (mark == cNewMark) {
        serializeState(state);
        *lastState = *state;
    } else if (mark == unchangedMark) {
        *state = *lastState;
    }
    return mark == cNewMark || mark == unchangedMark;
}

// For a state that is kept as its bytes.
template <class State>
bool RecordLook(KZInputRecorder::Channel channel, u8 unchangedMark, bool isRead, State* state,
                State* lastState) {
    return RecordLook(channel, unchangedMark, isRead, state, lastState, [=](State* bytes) {
        gpInputRecorder->Serialize(channel, reinterpret_cast<u8*>(bytes), sizeof(State));
    });
}
