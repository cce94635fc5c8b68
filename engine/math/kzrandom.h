#pragma once

#include <mutex>

#include "engine/utilities/kztypes.h"

// A stream of random numbers. It is thread-safe, but a game only repeats exactly if each stream is drawn from
// in a fixed order. So code that runs in a parallel-for keeps a stream of its own, seeded from gpRandom.
class KZRandom {
public:
    explicit KZRandom(u32 seed) { Seed(seed); }

    void Seed(u32 seed);
    u32 Next();
    // Returns a number from 0 to max inclusive. max must be below 0xFFFFFFFF.
    u32 NextBelowOrEqual(u32 max) { return Next() % (max + 1); }
    // Returns a number between the two bounds inclusive. They may be given in either order.
    i32 NextRange(i32 a, i32 b);
    // Returns a number that is at least 0 and less than 1.
    f32 NextFraction();

private:
    std::mutex mLock;
    u32 mWords[250];
    u32 mIndex = 0;
};

// For serial game code only. It is seeded anew with each mission.
extern KZRandom* gpRandom;
// The stream for everything that must not affect the game, such as particles, screens, sounds and drawables. It is
// seeded once, at start-up.
extern KZRandom gCosmeticRandom;

// An independent generator for code that needs a reproducible sequence. Copying it copies its state.
class KZMersenneTwister {
public:
    KZMersenneTwister(); // seeded from the time
    explicit KZMersenneTwister(u32 seed) { Seed(seed); }

    void Seed(u32 seed);
    u32 NextU32();
    // Returns a number that is at least 0 and less than 1.
    f64 NextReal() { return NextU32() * 0x1p-32; }

private:
    static constexpr u32 cNumWords = 624;

    void Reload();

    u32 mWords[cNumWords];
    u32 mNext;
};
