#pragma once

// Ties a looping animation to the sounds and particle effects that its events start, so that all of them stop
// together and no cycle starts the same effect a second time.
//
// It belongs to its owner's update, which may run in a parallel slice. Sounds and particles that a slice
// stops end after the join.

#include "engine/allocator/kzcontainers.h"
#include "engine/core/kzruntimehandle.h"
#include "engine/math/kzvector.h"
#include "engine/utilities/kzsafeptr.h"
#include "engine/utilities/kzstring.h"

class KZGrannyAnimationController;
class KZPositionedParticleInstance;

class LoopingEffectsController {
public:
    LoopingEffectsController();
    ~LoopingEffectsController();

    // Without an animation controller the loop always counts as running.
    void SetAnimationController(KZGrannyAnimationController* controller);

    bool IsAnimationRunning() const { return mAnimation >= 0 && !mStopping; }
    bool IsRunning() const;

    // Starts the loop. Returns false when another animation is running.
    bool AddLoopingAnim(i8 animation);
    void SetActive(bool active);

    // These three return false while the loop is not running. AddEvent also refuses an event that it has
    // already seen for the object.
    bool AddEvent(std::string_view name, RuntimeHandle object);
    bool SaveAudioHandle(u64 sound);
    bool SaveParticle(KZPositionedParticleInstance* particle);

    void SetEffectOffsets(const KZVector3& offset);

    void StopEffects();
    void ClearEvents();
    // Stops the effects and lets the animation finish its cycle. Returns false when the loop was not running.
    bool Stop();
    // Completes a stop once the animation has ended.
    void Update();

private:
    bool mActive = false;
    bool mStopping = false; // The animation is playing its last cycle.
    i8 mAnimation = -1;
    KZSafePtr<KZGrannyAnimationController> mAnimationController;
    KZArray<std::pair<KZString, RuntimeHandle>> mEvents;
    KZArray<u64> mSounds;
    KZArray<KZSafePtr<KZPositionedParticleInstance>> mParticles;
};
