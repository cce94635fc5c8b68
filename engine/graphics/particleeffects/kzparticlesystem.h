#pragma once

// Loads all particle effects (*.kzx), and owns and updates their running instances.
//     if (KZParticleEffectData* effect = gpParticleSystem->FindEffectData("explosion"))
//         gpParticleSystem->PlayEffect(effect, position);
// For effects that follow something, see KZGameObject3D::PlayEffectOnBone and kzpositionedparticleinstance.h.
//
// The Update job and its parallel-fors may find, create and play effects. The instances are updated and
// submitted in a parallel-for after the Update job. They need no graphics device and never use the
// game's random stream.

#include "engine/assets/kzassetloader.h"
#include "engine/graphics/particleeffects/kzparticleeffectinstance.h"
#include "engine/math/kzshapes.h"

#include <memory>

class KZParticleRenderer;

// A screen segment's camera, as of the last End Frame.
struct KZParticleView {
    KZVector3 mPosition;
    KZVector3 mDirection = KZVector3::cUnitZ;
    KZVector3 mRight = KZVector3::cUnitX;
    KZVector3 mUp = KZVector3::cUnitY;
    bool mHasCamera = false;
};

class KZParticleSystem : public KZAssetLoader {
public:
    KZParticleSystem();
    ~KZParticleSystem() override;

    void StartUp();
    void ReleaseAssets();

    // Finds an effect by its case-sensitive mName. Returns null for an unknown name.
    KZParticleEffectData* FindEffectData(const KZString& name) const;
    // Appends the names of the loaded effects, and returns false while some are still loading.
    bool GetEffectNames(KZArray<KZString>* names) const;

    // Returns true for a brief effect that nobody would notice, were it played within the distance of the position: it
    // would be over before a camera comes near, or thousands of others are playing. There is no need to play it.
    bool WouldGoUnseen(const KZParticleEffectData& effect, const KZVector3& position, f32 distance) const;
    // Plays an effect that removes itself when it has finished.
    void PlayEffect(KZParticleEffectData* effect, const KZVector3& position, f32 scale = 1.0f,
                    const KZVector3& up = KZVector3::cUnitZ);
    // The caller must release the instance. Returns null for a null effect and for one without emitters.
    KZParticleEffectInstance* CreateInstance(KZParticleEffectData* effect, bool start);
    // Ends what is left of the effects that nobody holds any more. Loops that were never stopped go on.
    void EndReleasedEffects();
    // Ignores the case of the name.
    void FindInstancesByEffectName(const KZString& name, KZArray<KZParticleEffectInstance*>* instances) const;

    // Call these in the Update job.
    void SetPaused(bool paused) { mIsPaused = paused; }
    bool IsPaused() const { return mIsPaused; }
    void SetVisible(bool visible) { mIsVisible = visible; }
    bool IsVisible() const { return mIsVisible; }
    void SetDebugRendering(bool enabled) { mIsDebugRendering = enabled; }
    bool IsDebugRendering() const { return mIsDebugRendering; }
    // Runs a command from the editing tool, given its parameter and all words of its line. Returns an error
    // text, or an empty string on success.
    KZString HandleRemoteCommand(const KZString& command, const KZString& parameter,
                                 const KZArray<KZString>& words);

    // The particle counts are from the last update.
    u32 GetLiveParticleCount() const { return mLiveCount; }
    u32 GetDrawnParticleCount() const { return mDrawnCount; }
    u32 GetInstanceCount() const;

    // Emitters call these. The quality falls from 1 to 0.15 while the frame rate is low.
    f32 GetQuality() const { return mQuality; }
    KZVector3 SampleWind(const KZVector3& position) const;
    const KZParticleView& GetView(u32 segment) const { return mViews[segment]; }
    // Returns the first of that many consecutive seeds.
    u32 TakeSeeds(u32 count) { return mSeed.fetch_add(count) + 1; }
    KZParticleRenderer& GetRenderer() const { return *mRenderer; }

    // Sleeping instances call these. Both clocks count the seconds for which effects have run, but the rest clock
    // also jumps ahead when a camera has moved far, which ends every rest.
    bool IsNearView(const KZSphere& bounds) const;
    f64 GetClock() const { return mClock; }
    f64 GetRestClock() const { return mRestClock; }
    // The seed spreads the instances' checks over the frames.
    f64 GetRestEnd(u32 seed) const;

    // The weather, which is calm unless the Update job changes it. Gusts are random cells that drift with the wind.
    f32 mTimeOfDay = 0.0f;
    KZVector3 mWind;
    f32 mWindStep = 0.0f;

    // Updates the instances and submits them, in a job that follows the Update job. The two flags come from
    // cheats.
    void Update(f32 deltaTime, bool mayUpdate = true, bool mayDraw = true);
    // Deletes finished instances and activates new ones. Call it in the End Frame job.
    void UpdateEffectList();

    void HandleMessage(KZMessage* message) override;
    void OnLoadComplete() override;

private:
    using Instances = KZArray<std::unique_ptr<KZParticleEffectInstance>>;

    void UpdateQuality(f32 deltaTime);
    void UpdateWind();
    void UpdateViews();
    void EnforceBudget();
    void ApplyEditorSelection(const KZString& effectName, const KZString& emitterName);

    mutable KZCriticalSection mLock{"KZParticleSystem"}; // guards the pending instances
    KZArray<KZAsset*> mEffectAssets;                     // the system holds a reference to each
    Instances mPending;                                  // created since the last End Frame
    Instances mActive;
    // The update notes these, so that the End Frame job need not visit every instance.
    KZArray<u32> mFinished; // ascending indices of the active instances that can be deleted
    u64 mReleasedCapacity = 0;

    bool mIsPaused = false;
    bool mIsVisible = true;
    bool mIsDebugRendering = false;
    bool mHasReportedBudget = false;
    std::atomic<f32> mQuality = 1.0f;
    f32 mSmoothedFrameRate = 60.0f;
    KZVector3 mWindPhase;
    KZArray<f32> mGusts;
    KZParticleView mViews[2];
    KZParticleView mRestViews[2]; // the views at the last jump of the rest clock
    f64 mClock = 0.0, mRestClock = 0.0;
    std::atomic<u32> mSeed = 0;
    u32 mLiveCount = 0, mDrawnCount = 0;
    std::unique_ptr<KZParticleRenderer> mRenderer;

    KZ_CLASS(KZParticleSystem, KZAssetLoader)
};

extern KZParticleSystem* gpParticleSystem;
