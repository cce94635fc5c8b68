/*
 * The fixture installs its own particle system as the global one and keeps the emitter's settings
 * in mData. A test edits these, calls GetEffect to copy them into the effect, then steps time with
 * RunFrames. Later edits of mData reach the effect only through another GetEffect.
 */
#pragma once

// The particle system without graphics, and one effect with one emitter for a test to shape. At first the emitter
// spawns ten white particles a second, which stand still and live for a second.

#include "engine/graphics/particleeffects/kzparticleemitterinstance.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "tests/engine/world.h"

#include <gmock/gmock.h>

inline KZParticleValue Curve(std::vector<f32> times, std::vector<f32> values) {
    KZParticleValue curve;
    // The count comes from times alone, so values must hold at least as many entries.
    curve.SetPoints(static_cast<u32>(times.size()), times.data(), values.data());
    return curve;
}

inline KZParticleValue Constant(f32 value) {
    return Curve({0}, {value});
}

class Particles : public World {
protected:
    Particles() {
        gpParticleSystem = &mSystem;
        mData.mName = "first";
        mData.mEnabled = true;
        mData.mNumber = Constant(10);
        mData.mLife = mData.mSize = mData.mSizeY = Constant(1);
        // Ten particles a second that live one second leave about ten alive, far below this limit.
        mData.mMaxParticleCount = 100;
        mData.mNumberVariation = mData.mLifeVariation = mData.mSizeVariation = mData.mInitialSpeedVariation =
            mData.mWeightVariation = mData.mEnergyVariation = mData.mDragVariation = mData.mSpinVariation =
                mData.mWindVariation = mData.mLightIntensityVariation = Constant(0);
        mEffect.mName = "Test";
        mState.mpSystem = &mSystem;
    }
    // Runs before mSystem is destroyed, so the global pointer doesn't outlive the system.
    ~Particles() override { gpParticleSystem = nullptr; }

    KZParticleEffectData* GetEffect() {
        // Grows to one emitter but never shrinks, so emitters a test added after the first
        // survive.
        mEffect.mEmitterData.resize(std::max<std::size_t>(mEffect.mEmitterData.size(), 1));
        mEffect.mEmitterData[0] = mData;
        mEffect.OnSerializeComplete(nullptr, false);
        return &mEffect;
    }

    void RunFrames(u32 count, f32 seconds = 1.0f / 60) {
        for (; count > 0; --count) {
            gpObjectManager->UpdateGameObjects(seconds);
            mSystem.Update(seconds);
            EndFrame();
            const KZFrameJobScope scope(KZFrameJob::EndFrame);
            mSystem.UpdateEffectList();
        }
    }

    KZParticleEffectData mEffect;
    KZParticleEmitterData mData;
    KZParticleEffectState mState;
    KZParticleSystem mSystem;
};
