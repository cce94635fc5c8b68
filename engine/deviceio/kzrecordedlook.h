#pragma once

// Helpers with which the devices pass their state through the input recorder, so that a run can be played
// back.

#include "engine/utilities/debug/kzinputrecorder.h"

inline bool IsRecorderAtWork() {
    return gpInputRecorder->IsRecording() || gpInputRecorder->IsPlayingBack();
}

// Handles one poll of a device. While recording, it stores a marker, followed by the state if that has
// changed. During playback, it restores the recorded state. Returns true if the device could be read.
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

// This overload stores the state as raw bytes.
template <class State>
bool RecordLook(KZInputRecorder::Channel channel, u8 unchangedMark, bool isRead, State* state,
                State* lastState) {
    return RecordLook(channel, unchangedMark, isRead, state, lastState, [=](State* bytes) {
        gpInputRecorder->Serialize(channel, reinterpret_cast<u8*>(bytes), sizeof(State));
    });
}
