#pragma once

#include "engine/utilities/kztypes.h"

// Measures the real time since its construction.
class KZTimer {
public:
    KZTimer() : mStart(GetCounter()) {}

    // Returns a monotonic tick count. GetSecondsPerTick converts differences to seconds.
    static i64 GetCounter();
    static constexpr f64 GetSecondsPerTick() { return 1e-9; }

    f64 GetSeconds() const { return static_cast<f64>(GetCounter() - mStart) * GetSecondsPerTick(); }
    // Returns the seconds since the previous call, which are never negative. The first call measures from a
    // tick count of 0.
    f64 Lap();

private:
    i64 mStart;
    i64 mLastLap = 0;
};
