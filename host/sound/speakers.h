#pragma once

// Plays on the machine's sound device what a function renders. The function is called in real time on a thread of its
// own, even while there is no device. A device that goes away, for example because the sound server restarts, is
// replaced as soon as one can be opened.

#include "host/types.h"

#include <atomic>
#include <functional>
#include <thread>

namespace host::sound {

class Speakers {
public:
    // Renders interleaved stereo at 44,100 Hz.
    using Renderer = std::function<void(i16* out, u32 frames)>;

    explicit Speakers(Renderer render);
    // Afterwards the function is no longer called.
    ~Speakers();

private:
    void Run();

    const Renderer mRender;
    std::atomic<bool> mIsStopping = false;
    std::thread mThread;
};

} // namespace host::sound
