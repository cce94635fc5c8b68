#include "game/core/weapons/loopingeffectscontroller.h"

#include "engine/audio/kzaudiomanager.h"
#include "engine/graphics/models/kzgrannyanimationcontroller.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/graphics/particleeffects/kzpositionedparticleinstance.h"
#include "engine/threads/kzparallelfor.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

LoopingEffectsController::LoopingEffectsController() = default;

LoopingEffectsController::~LoopingEffectsController() {
    StopEffects();
}

void LoopingEffectsController::SetAnimationController(KZGrannyAnimationController* controller) {
    mAnimationController = controller;
}

bool LoopingEffectsController::IsRunning() const {
    return mActive || !mAnimationController || IsAnimationRunning();
}

bool LoopingEffectsController::AddLoopingAnim(i8 animation) {
    if (!KZ_ASSERT(mAnimationController,
                   "AddLoopingAnim() : An animation controller must be set in order to "
                   "play looping animations."))
        return false;
    if (IsAnimationRunning())
        return animation == mAnimation;
    mAnimation = animation;
    mStopping = false;
    mActive = true;
    return true;
}

void LoopingEffectsController::SetActive(bool active) {
    if (mActive && !active)
        Stop();
    mActive = active;
}

bool LoopingEffectsController::AddEvent(std::string_view name, RuntimeHandle object) {
    const auto isSame = [&](const auto& seen) {
        return seen.second == object && seen.first.GetView() == name;
    };
    if (!IsRunning() || std::ranges::any_of(mEvents, isSame))
        return false;
    mEvents.emplace_back(KZString(name), object);
    return true;
}

bool LoopingEffectsController::SaveAudioHandle(u64 sound) {
    if (!IsRunning() || sound == 0)
        return false;
    mSounds.push_back(sound);
    return true;
}

bool LoopingEffectsController::SaveParticle(KZPositionedParticleInstance* particle) {
    if (!IsRunning() || !particle)
        return false;
    mParticles.emplace_back(particle);
    return true;
}

void LoopingEffectsController::SetEffectOffsets(const KZVector3& offset) {
    for (KZPositionedParticleInstance* particle : mParticles)
        if (particle && particle->IsA(KZAttachedParticleInstance::cTypeHash))
            static_cast<KZAttachedParticleInstance*>(particle)->SetOffset(offset);
}

void LoopingEffectsController::StopEffects() {
    if (mSounds.empty() && mParticles.empty())
        return;
    KZRunAfterJoin([sounds = std::exchange(mSounds, {}), particles = std::exchange(mParticles, {})] {
        if (gpAudioManager)
            for (const u64 sound : sounds)
                gpAudioManager->StopSound(sound, 0);
        for (KZPositionedParticleInstance* particle : particles)
            if (particle)
                particle->StopEffect();
    });
}

void LoopingEffectsController::ClearEvents() {
    if (!IsRunning())
        return;
    KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Verbose, "Stop Looping effects.");
    mEvents.clear();
}

bool LoopingEffectsController::Stop() {
    if (!IsRunning())
        return false;
    KZLogPrintf(KZLogCategory::TowerSystem, KZLogLevel::Verbose, "Stop Looping Anim and/or effects.");
    ClearEvents();
    StopEffects();
    mStopping = mAnimationController && mAnimationController->IsAnimationPlaying(mAnimation);
    if (mStopping) {
        mAnimationController->SetAnimationEndAfterCycle(mAnimation);
    } else {
        mAnimation = -1;
        mActive = false;
    }
    return true;
}

void LoopingEffectsController::Update() {
    if (!mStopping || (mAnimationController && mAnimationController->IsAnimationPlaying(mAnimation)))
        return;
    mAnimation = -1;
    mStopping = false;
    SetActive(false); // This also stops what the last cycle has started.
}
