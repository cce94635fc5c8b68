#include "engine/utilities/kzcriticalsection.h"

// Most locks are held for less time than it takes to put a thread to sleep and wake it again.
void KZCriticalSection::Wait() {
    constexpr u32 cLongestPause = 1024;
    for (u32 pause = 4; pause <= cLongestPause; pause *= 2) {
        for (u32 i = 0; i < pause; ++i)
            KZPauseProcessor();
        if (mMutex.try_lock())
            return;
    }
    mMutex.lock();
}
