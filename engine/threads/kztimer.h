#pragma once

#include "engine/utilities/kztypes.h"

// Measures real time from its construction on.
class KZTimer {
public:
    KZTimer() : mStart(GetCounter()) {}

    // The machine's running count; GetSecondsPerTick turns differences into seconds.
    static i64 GetCounter();
    static constexpr f64 GetSecondsPerTick() { return 1e-9; }

    f64 GetSeconds() const { return static_cast<f64>(GetCounter() - mStart) * GetSecondsPerTick(); }
    // Since the lap before, never negative; the first lap counts from 0.
    f64 Lap();

private:
    i64 mStart;
    i64 mLastLap = 0;
};
