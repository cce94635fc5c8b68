#pragma once

#include <mutex>

#include "engine/core/kztypes.h"

// The program's shared source of chance. Any thread may draw; the order of draws depends on the jobs, so
// exact repeats need a single job thread.
class KZRandom {
public:
    explicit KZRandom(u32 seed);

    u32 Next();
    // 0 to max, both included; max is below 0xFFFFFFFF.
    u32 NextBelowOrEqual(u32 max) { return Next() % (max + 1); }
    // Between two bounds, both included and in either order.
    i32 NextRange(i32 a, i32 b);
    // 0 to 1, never 1 itself.
    f32 NextFraction();

private:
    std::mutex mLock;
    u32 mWords[250];
    u32 mIndex = 0;
};

extern KZRandom* gpRandom;

// A source of its own for those who need the same numbers again. Copying it copies its state.
class KZMersenneTwister {
public:
    KZMersenneTwister(); // seeded from the time
    explicit KZMersenneTwister(u32 seed) { Seed(seed); }

    void Seed(u32 seed);
    u32 NextU32();
    // 0 to 1, never 1 itself.
    f64 NextReal() { return NextU32() * 0x1p-32; }

private:
    static constexpr u32 cNumWords = 624;

    void Reload();

    u32 mWords[cNumWords];
    u32 mNext;
};
