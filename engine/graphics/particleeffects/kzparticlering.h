#pragma once

// The particles of one emitter. The ring has a fixed capacity, so spawning never allocates.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

#include <algorithm>

struct KZParticle {
    // In the world, or in the effect's own axes when the emitter is attached.
    KZVector3 mPosition, mVelocity;
    KZVector3 mDirection; // of emission
    // As drawn at birth. The curves over life multiply them.
    KZVector4 mForces; // weight, energy, response to wind, drag
    KZVector4 mLook;   // half width, half height, spin, light intensity

    f32 mBirthDelay = 0.0f;
    f32 mLife = 0.0f, mInverseLife = 0.0f, mAge = 0.0f;
    f32 mAlpha = 0.0f; // at birth
    f32 mAngle = 0.0f;
    f32 mSize = 0.0f; // the half width in this step
    u32 mColor = 0;   // 0xAARRGGBB
    u32 mNumber = 0;  // counts the emitter's particles in the order of spawning
    u16 mFrame = 0;
    i16 mFrameTimer = 0; // steps until the next frame
    bool mIsAlive = false;
};

// Clamps and truncates a number to a byte. Anything that is not above 0, a NaN included, becomes 0.
inline u32 KZToColorByte(f32 scaled) {
    return static_cast<u32>(static_cast<i32>(std::min(std::max(0.0f, scaled), 255.0f)));
}

// Packs x, y and z as red, green and blue, with an alpha of 0.
inline u32 KZPackParticleColor(const KZVector4& color) {
    const KZVector4 scaled = color * 255.0f + KZVector4(0.5f, 0.5f, 0.5f, 0.5f);
    return KZToColorByte(scaled.x) << 16 | KZToColorByte(scaled.y) << 8 | KZToColorByte(scaled.z);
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

    // Takes the first slot after the one used last that holds no living particle. In a full ring it replaces the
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
