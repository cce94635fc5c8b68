#pragma once

// The running state of one emitter: its particles, the clock that spawns them, and the vertices that show them.
// Particles spawn in every update, but move in fixed steps of 1/30 s, and the vertices change only then.
//
// It belongs to an effect instance, whose lock guards it. It never uses the graphics device.

#include "engine/graphics/lights/kzlightdrawables.h"
#include "engine/graphics/particleeffects/kzparticlering.h"
#include "engine/graphics/particleeffects/kzparticleshapes.h"
#include "engine/math/kzshapes.h"

#include <span>

struct KZParticleEffectState;

constexpr f32 cParticleStep = 1.0f / 30.0f;
constexpr u32 cMaxEmitterParticles = 512;

enum class KZParticleForm : u8 {
    Billboards, // four vertices for each particle
    Instances,  // one record for each particle, which the shader turns into a square
    Ribbon,     // one strip through the particles, with two vertices for each
};

struct KZParticleVertex {
    f32 mPosition[3];
    u32 mColor;
    f32 mU, mV;
};

struct KZParticleInstanceRecord {
    f32 mPosition[3];
    u32 mColor;
    f32 mCosine, mSine;
    f32 mHalfSize;
    f32 mFrameOffset; // where the frame begins in the texture
    f32 mMotion[3];
};

class KZParticleEmitterInstance : public KZMeshBase {
public:
    // The three arguments must outlive the emitter.
    using KZMeshBase::Initialize;
    void Initialize(const KZParticleEffectState* state, const KZParticleEffectData* effect,
                    const KZParticleEmitterData* data, u32 seed);
    void Reset();
    // Spawns particles, runs at most one step, and returns the number of visible particles.
    u32 Update(f64 deltaTime);

    const KZParticleEmitterData& GetData() const { return *mpData; }
    const KZParticleRing& GetParticles() const { return mParticles; }
    f32 GetTintStrength() const;
    // Returns true if the emitter is within the maximum visible distance of every camera.
    bool IsInRange() const;

    // These return the results of the last step. For a ribbon, the visible count is the number of vertex
    // pairs.
    u32 GetVisibleCount() const { return mVisibleCount; }
    const KZSphere& GetBounds() const { return mBounds; }
    KZParticleForm GetForm() const { return mForm; }
    std::span<const KZParticleVertex> GetVertices() const;
    std::span<const KZParticleInstanceRecord> GetInstanceRecords() const;
    std::span<const KZPointLightInstance> GetLights() const { return mLights; }

private:
    struct Cone;

    // These are defined in kzparticleemitterinstance.cpp.
    void UpdateCapacity();
    void SpawnParticles(f64 deltaTime);
    Cone GetCone(f32 time) const;
    KZParticle CreateParticle(const Cone& cone, f32 life, f32 time);
    u32 ChooseColor();

    // These are defined in kzparticleemitterstep.cpp.
    void StepParticles(f64 deltaTime);
    void AnimateTexture(KZParticle& particle);
    KZVector3 GetWorldPosition(const KZParticle& particle) const;
    KZVector3 GetWorldMotion(const KZParticle& particle) const;
    void WriteInstance(const KZParticle& particle, const KZVector3& center);
    void WriteBillboard(const KZParticle& particle, const KZVector3& center, f32 halfHeight);
    void WriteLight(const KZParticle& particle, const KZVector3& center, f32 intensity);
    void WriteRibbon();

    const KZParticleEffectState* mpState = nullptr;
    const KZParticleEffectData* mpEffect = nullptr;
    const KZParticleEmitterData* mpData = nullptr;
    KZParticleRandom mRandom;
    KZParticleRing mParticles;

    f64 mSpawnTime = 0.0; // the time since the last spawn
    f64 mSpawnInterval = 0.0;
    f64 mStepTime = 0.0; // time that has not been simulated yet
    bool mHasSpawned = false;
    u32 mSpawnCount = 0;
    i32 mKeyColorUses = 0;
    u32 mKeyColor = 0;

    KZParticleForm mForm = KZParticleForm::Instances;
    u32 mVisibleCount = 0;
    KZSphere mBounds;
    KZArray<KZParticleVertex, KZAllocationCategory::Particles> mVertices;
    KZArray<KZParticleInstanceRecord, KZAllocationCategory::Particles> mRecords;
    KZArray<KZPointLightInstance, KZAllocationCategory::Particles> mLights;

    KZ_CLASS(KZParticleEmitterInstance, KZMeshBase)
};
