/*
 * Reads the monotonic clock as one nanosecond count and measures laps between readings.
 */
#include "engine/threads/kztimer.h"

#include <algorithm>
#include <ctime>

i64 KZTimer::GetCounter() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    // 2 s and 5 ns become 2'000'000'005.
    return now.tv_sec * 1'000'000'000 + now.tv_nsec;
}

f64 KZTimer::Lap() {
    const i64 now = GetCounter();
    const i64 ticks = std::max<i64>(now - mLastLap, 0);
    mLastLap = now;
    return static_cast<f64>(ticks) * GetSecondsPerTick();
}
