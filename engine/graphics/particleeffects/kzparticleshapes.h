#pragma once

// Sampling of the shapes in which particles are spawned.

#include "engine/graphics/particleeffects/kzparticleeffectdata.h"

// Each emitter has a small random stream of its own, so emitters need no lock and never change the game's stream.
class KZParticleRandom {
public:
    explicit KZParticleRandom(u32 seed = 0) : mState(seed * 0xD1342543DE82EF95) {}

    // Returns a number from 0 up to, but not including, 1.
    f32 NextRandom() {
        mState = mState * 6364136223846793005 + 1442695040888963407;
        return static_cast<f32>(static_cast<i32>(mState >> 40)) * 0x1p-24f;
    }
    u32 NextBelow(u32 count) { return static_cast<u32>(static_cast<f64>(NextRandom()) * count); }
    f32 NextAngle() { return NextRandom() * 6.2831855f; }

private:
    u64 mState;
};

// Returns a random point of the shape around the origin.
KZVector3 KZSampleParticleShape(KZParticleShape shape, KZParticleShapeAxis axis, const KZVector3& radii,
                                KZParticleRandom& random);
