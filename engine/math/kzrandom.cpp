/*
 * Implements two generators that expand a 32-bit seed with the multiplier 69069 and then step
 * through a table of words. KZRandom locks its state and refreshes one word per draw.
 * KZMersenneTwister has no lock and refreshes its whole table in Reload once every word has been
 * used.
 */
#include "engine/math/kzrandom.h"

#include <algorithm>
#include <ctime>

KZRandom* gpRandom = nullptr;
KZRandom gCosmeticRandom{1};

void KZRandom::Seed(u32 seed) {
    std::lock_guard lock(mLock);
    mIndex = 0;
    // The low bits of this kind of sequence repeat after short periods, so only the upper half of
    // each step is used.
    const auto nextHalf = [&seed] { return (seed = seed * 69069 + 1) >> 16; };
    for (u32& word : mWords) {
        word = nextHalf() << 16;
        word |= nextHalf();
    }
    // Giving 32 words a different highest bit each makes the bit columns independent, which guarantees the
    // full period.
    for (u32 i = 0; i < 32; ++i) {
        u32& word = mWords[7 * i + 3];
        // For i = 1 this clears bit 31 and sets bit 30 of word 10.
        word = (word & 0xFFFFFFFF >> i) | 0x80000000 >> i;
    }
}

u32 KZRandom::Next() {
    std::lock_guard lock(mLock);
    const u32 value = mWords[mIndex] ^= mWords[(mIndex + 103) % 250];
    mIndex = (mIndex + 1) % 250;
    return value;
}

// Takes no lock itself, because Next does and a std::mutex must not be locked twice by one thread.
i32 KZRandom::NextRange(i32 a, i32 b) {
    if (a > b)
        std::swap(a, b);
    // The 64-bit count keeps the full i32 range from wrapping to 0, which would make the modulo
    // divide by zero. For 3 to 5 the count is 3, and a draw of 7 gives 3 + 1 = 4.
    const u64 count = static_cast<u64>(i64(b) - a) + 1;
    return static_cast<i32>(a + i64(Next() % count));
}

f32 KZRandom::NextFraction() {
    constexpr f32 cBelowOne = 0x1.fffffep-1f; // the highest draws would round up to 1
    return std::min(static_cast<f32>(Next()) * 2.3283064e-10f, cBelowOne);
}

KZMersenneTwister::KZMersenneTwister() {
    const std::time_t now = std::time(nullptr);
    Seed(now == -1 ? 608135817 : static_cast<u32>(now));
}

void KZMersenneTwister::Seed(u32 seed) {
    // An odd start times an odd factor stays odd, so no word can be 0. The seeds 2 and 3 therefore
    // give the same sequence.
    u32 word = seed | 1;
    for (u32& target : mWords) {
        target = word;
        word *= 69069;
    }
    // Marks the table as used up, so that the first draw calls Reload.
    mNext = cNumWords;
}

void KZMersenneTwister::Reload() {
    constexpr u32 cDistance = 397;
    for (u32 i = 0; i < cNumWords; ++i) {
        const u32 mixed = (mWords[i] & 0x80000000) | (mWords[(i + 1) % cNumWords] & 0x7FFFFFFF);
        // Works in place: from i = 227 on, the word 397 further wraps round to one already
        // replaced in this pass, so the loop must run upwards.
        mWords[i] = mWords[(i + cDistance) % cNumWords] ^ mixed >> 1 ^ (mixed & 1 ? 0x9908B0DF : 0);
    }
    mNext = 0;
}

u32 KZMersenneTwister::NextU32() {
    if (mNext == cNumWords)
        Reload();
    u32 value = mWords[mNext++];
    value ^= value >> 11;
    value ^= value << 7 & 0x9D2C5680;
    value ^= value << 15 & 0xEFC60000;
    return value ^ value >> 18;
}
