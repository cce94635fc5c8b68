#pragma once

// The particles of one emitter. The ring has a fixed capacity, so spawning never allocates.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

#include <algorithm>

struct KZParticle {
    // These are in world space, or in the effect's own axes if the emitter is attached.
    KZVector3 mPosition, mVelocity;
    KZVector3 mDirection; // the direction of emission
    // These are chosen at birth and multiplied by the over-life curves.
    KZVector4 mForces; // weight, energy, response to wind, drag
    KZVector4 mLook;   // half width, half height, spin, light intensity

    f32 mBirthDelay = 0.0f;
    f32 mLife = 0.0f, mInverseLife = 0.0f, mAge = 0.0f;
    f32 mAlpha = 0.0f; // at birth
    f32 mAngle = 0.0f;
    f32 mSize = 0.0f; // the half width in this step
    u32 mColor = 0;   // 0xAARRGGBB
    u32 mNumber = 0;  // numbers the emitter's particles in order of spawning
    u16 mFrame = 0;
    i16 mFrameTimer = 0; // steps until the next frame
    bool mIsAlive = false;
};

// Packs red, green, blue and alpha, each clamped to 0..1, as 0xAARRGGBB. Colours are rounded, alpha is rounded down,
// and a NaN counts as 0.
inline u32 KZPackParticleColor(const KZVector4& color) {
    using Floats [[gnu::vector_size(16)]] = f32;
    using Integers [[gnu::vector_size(16)]] = i32;
    Floats scaled = std::bit_cast<Floats>(color) * 255.0f + Floats{0.5f, 0.5f, 0.5f, 0.0f};
    scaled = scaled > 0.0f ? scaled : 0.0f;
    const Integers bytes = __builtin_convertvector(scaled < 255.0f ? scaled : 255.0f, Integers);
    return static_cast<u32>(bytes[3]) << 24 | static_cast<u32>(bytes[0] << 16 | bytes[1] << 8 | bytes[2]);
}

class KZParticleRing {
public:
    // Keeps the particles that fit.
    void Resize(u32 capacity) {
        if (capacity == mParticles.size())
            return;
        mParticles.resize(capacity);
        mCurrent = 0;
    }
    void Clear() { mParticles.assign(mParticles.size(), KZParticle()); }

    // Uses the first free slot after the most recently used one. If the ring is full, it replaces the
    // particle with the least life left.
    void AddParticle(const KZParticle& particle) {
        const u32 capacity = GetCapacity();
        if (capacity == 0)
            return;
        const u32 start = mCurrent;
        f32 least = mParticles[start].mLife - mParticles[start].mAge;
        for (u32 step = 1; step < capacity; ++step) {
            const u32 slot = start + step < capacity ? start + step : start + step - capacity;
            const KZParticle& other = mParticles[slot];
            if (!other.mIsAlive) {
                mCurrent = slot;
                break;
            }
            if (other.mLife - other.mAge < least) {
                least = other.mLife - other.mAge;
                mCurrent = slot;
            }
        }
        mParticles[mCurrent] = particle;
    }

    u32 GetCapacity() const { return static_cast<u32>(mParticles.size()); }
    auto begin() { return mParticles.begin(); }
    auto end() { return mParticles.end(); }
    auto begin() const { return mParticles.begin(); }
    auto end() const { return mParticles.end(); }

private:
    KZArray<KZParticle, KZAllocationCategory::Particles> mParticles;
    u32 mCurrent = 0;
};
