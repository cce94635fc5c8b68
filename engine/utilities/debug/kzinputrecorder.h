#pragma once

// Records the input and the duration of each frame, or plays a recording back instead of the real input. The
// options `record` and `playback` select this. With one job thread, playback repeats the whole run.

#include "engine/fileio/kzstream.h"

class KZInputRecorder {
public:
    enum class Channel : u32 { Keyboard, Mouse, Gamepads };

    // During playback, the recorded seed replaces the given one.
    explicit KZInputRecorder(f32 seed);
    ~KZInputRecorder();

    bool IsRecording() const { return mState == State::Recording; }
    bool IsPlayingBack() const { return mState == State::PlayingBack; }
    f32 GetSeed() const { return mSeed; }

    // These return the recorded times of the frame that is being played back.
    f64 GetGameTime() const { return mGameTime; }
    f32 GetFrameDeltaTime() const { return mFrameDeltaTime; }

    // The devices call this once per frame. It records the bytes, or replaces them with the recorded ones
    // during playback. Otherwise it does nothing.
    void Serialize(Channel channel, u8* bytes, u8 count);

    // Call this from End Frame, once the frame's time is known.
    void Update();

private:
    enum class State { Off, Recording, PlayingBack };
    struct Buffer {
        u8 mBytes[255];
        u8 mCount = 0;
        u8 mPosition = 0; // the index of the next byte to play back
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
