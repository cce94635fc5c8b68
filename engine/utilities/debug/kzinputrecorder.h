#pragma once

// Records what the input devices report, frame by frame with the frame's time, and plays it back in their
// place, as the options `record` and `playback` ask. With one job thread a playback repeats the whole run.

#include "engine/fileio/kzstream.h"

class KZInputRecorder {
public:
    enum class Channel : u32 { Keyboard, Mouse, Gamepads };

    // The seed is kept, or taken from the recording.
    explicit KZInputRecorder(f32 seed);
    ~KZInputRecorder();

    bool IsRecording() const { return mState == State::Recording; }
    bool IsPlayingBack() const { return mState == State::PlayingBack; }
    f32 GetSeed() const { return mSeed; }

    // The recorded time of the frame that is played back.
    f64 GetGameTime() const { return mGameTime; }
    f32 GetFrameDeltaTime() const { return mFrameDeltaTime; }

    // From the devices, once a frame: keeps the bytes, or replaces them by the recorded ones. Leaves them
    // alone while there is no recording.
    void Serialize(Channel channel, u8* bytes, u8 count);

    // From End Frame, once the frame's time is known.
    void Update();

private:
    enum class State { Off, Recording, PlayingBack };
    struct Buffer {
        u8 mBytes[255];
        u8 mCount = 0;
        u8 mPosition = 0; // of the next byte to play back
    };
    static constexpr u32 cNumChannels = 3;

    bool SerializeHeader();
    bool SerializeFrame();
    void End(const char* reason);

    KZStream mStream;
    State mState = State::Off;
    f32 mSeed;
    f64 mGameTime = 0.0;
    f32 mFrameDeltaTime = 0.0f;
    Buffer mBuffers[cNumChannels];
};

extern KZInputRecorder* gpInputRecorder;
