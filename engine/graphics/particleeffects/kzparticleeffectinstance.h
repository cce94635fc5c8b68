#pragma once

// One running copy of a particle effect. KZParticleSystem::CreateInstance creates it, and it is idle until
// Start. The system deletes it at the end of the frame in which it is both released and no longer active.
//
// Any job may call its functions. An instance whose effect is reloaded restarts in the same place.
//
// An effect that is far from every camera's view sleeps. It then has no particles, and only a few times a second
// checks whether it has ended or come near a view. When it wakes, it simulates as much of its past as shows.

#include "engine/graphics/particleeffects/kzparticleeffectdata.h"
#include "engine/utilities/kzcriticalsection.h"

#include <functional>
#include <memory>
#include <optional>

class KZParticleEffectDrawable;
class KZParticleEmitterInstance;
class KZParticleSystem;

// The state that all emitters of an instance share.
struct KZParticleEffectState {
    KZParticleSystem* mpSystem = nullptr;
    KZVector3 mPosition, mPreviousPosition;
    // The x, y and z axes of attached emitters. Particles are emitted along the first, unless an emission
    // angle rotates them.
    KZVector3 mUp = KZVector3::cUnitZ, mForward = KZVector3::cUnitY, mSide = KZVector3::cUnitX;
    f64 mAge = 0.0;
    f64 mFadeLevel = 1.0;
    f32 mScale = 1.0f;
    f32 mEmissionScale = 1.0f;
    bool mSpawnsParticles = true;
    bool mUsesInstancing = true;

    // A callback that replaces the emitters' shapes. It adjusts the spawn position, given the effect's age.
    // Returning false ends the spawning for this update.
    std::function<bool(KZVector3& position, f32 time)> mEmissionShape;
    // Decides for each update whether particles may spawn.
    std::function<bool(f64 deltaTime)> mMaySpawn;

    KZVector3 ToWorldDirection(const KZVector3& local) const {
        return mUp * local.x + mForward * local.y + mSide * local.z;
    }
};

class KZParticleEffectInstance : public KZSafePtrType {
public:
    KZ_MEMORY(Particles);

    KZParticleEffectInstance();
    ~KZParticleEffectInstance() override;

    // Returns false for an effect without emitters.
    bool Initialize(KZParticleSystem* system, KZParticleEffectData* effect);
    KZParticleEffectData* GetEffectData() const { return mEffect; }

    // Warming up simulates the effect's mStartTime at once.
    void Start(bool warmUp);
    // Ends the effect as soon as it has no particles. It keeps emitting unless spawning is switched off too.
    void Stop();
    void SetSpawnNewParticles(bool spawn);
    // Fades new particles out over the given time, and then stops the effect.
    void FadeOut(f32 seconds);
    void Deactivate();
    // Clears the effect at its next update, and with restart starts it again.
    void Reset(bool restart);
    // The caller must not use the instance after either of these. Unless `immediate` is set, the effect
    // finishes first.
    void Release(bool immediate);
    void StopAndRelease();

    void SetVisible(bool visible);
    // Makes the effect invisible and freezes it.
    void Hide();
    void SetPosition(const KZVector3& position);
    void SetOrientation(const KZVector3& up, const KZVector3& forward = KZVector3::cUnitY);
    // Scales the size and the motion of particles.
    void SetScale(f32 scale);
    void SetEmissionScale(f32 scale);
    void SetTimeScale(f64 scale);
    // Runs only the emitter of this name; an empty name runs all of them again.
    void SetSingleEmitter(const KZString& name);
    // These set the callbacks that KZParticleEffectState describes. They are called from a particle job.
    void SetEmissionShapeCallback(std::function<bool(KZVector3& position, f32 time)> callback);
    void SetSpawnPermissionCallback(std::function<bool(f64 deltaTime)> callback);

    bool IsActive() const { return mIsActive; }
    bool IsReleased() const { return mIsReleased; }
    // Returns true if the effect spawns particles for ever, unless it is stopped.
    bool IsEndless() const;
    // Returns true if the effect sleeps and is not due for a check in this frame. There is no need to move it then.
    bool IsResting() const;
    // Returns true if the effect could show, were it anywhere within the distance of the position.
    bool CouldShow(const KZVector3& position, f32 distance) const;
    bool IsRunning() const;
    bool IsVisible() const;
    KZVector3 GetPosition() const;
    f64 GetAge() const;
    u32 GetLiveParticleCount() const;
    u32 GetPeakParticleCount() const;

    // The particle system calls these. Submit returns the number of particles that will be drawn.
    void Update(f64 deltaTime);
    u32 Submit();
    // Returns the number of particles that the emitters have room for.
    u32 GetCapacity() const { return mCapacity; }
    // Use this only while no particle job is running. An effect has emitters only once it has been awake.
    const KZArray<KZParticleEmitterInstance>& GetEmitters() const { return mEmitters; }

private:
    void SetInitialValues();
    void FollowData();
    void CreateEmitters();
    void Simulate(f64 seconds);
    bool MaySleep() const;
    void Sleep();
    void WakeUp();
    bool FollowReload();
    void EndFade();
    u32 UpdateEmitters(f64 deltaTime);
    bool IsSelected(const KZParticleEmitterInstance& emitter) const;
    void Log(const char* format, f64 number = 0.0) const;

    // These are all that a frame reads of a resting effect.
    std::atomic<f64> mRestEnd = 0.0; // on the system's rest clock
    std::atomic<u32> mCapacity = 0;
    std::atomic<bool> mIsActive = true;
    std::atomic<bool> mIsReleased = false;

    mutable KZCriticalSection mLock{"KZParticleEffectInstance"};
    KZSafePtr<KZParticleEffectData> mEffect;
    u32 mEffectVersion = 0;
    u32 mSeed = 0; // of the first emitter
    KZParticleEffectState mState;
    KZArray<KZParticleEmitterInstance> mEmitters;
    std::unique_ptr<KZParticleEffectDrawable> mDrawable; // created when the effect is first visible
    KZString mSingleEmitter;

    std::optional<f64> mLastSleepCheck; // on the system's clock; set while the effect sleeps
    bool mIsRunning = false;
    bool mIsStopping = false;
    bool mIsVisible = true;
    bool mIsFrozen = false;
    enum class PendingReset : u8 { None, Clear, Restart } mPendingReset = PendingReset::None;
    f64 mTimeScale = 1.0;
    f64 mFadeRate = 0.0;
    f64 mTimeWithoutParticles = 0.0;
    u32 mLiveCount = 0, mPeakCount = 0;
};
