#pragma once

// Plays sound that arrives in pieces, such as a video's, at the player's master volume. It must be destroyed
// before the Player, and is silent without one. Only one thread may use it at a time.

#include "host/types.h"

#include <span>

namespace host::sound {

class Stream {
public:
    Stream();
    ~Stream();
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    // Appends interleaved stereo at 44,100 Hz.
    void Queue(std::span<const i16> samples);
    // Returns how many seconds of what was queued have yet to be played.
    f64 GetRemainingSeconds();

private:
    void DeletePlayedBuffers();

    u32 mSource = 0;
    i32 mNumQueued = 0; // in pairs of samples, with those of the buffer that is being played
};

} // namespace host::sound
