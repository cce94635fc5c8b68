// What a tower's shots look and sound like: the events of its animations, hit effects, beams and tracers.

#include "game/core/towers/tower.h"

#include "engine/audio/kzaudiomanager.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/graphics/particleeffects/kzpositionedparticleinstance.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/messages/kzpost.h"
#include "game/core/controllers/towercontroller.h"
#include "game/core/descriptions/descriptionassets.h"
#include "game/core/mobs/mob.h"
#include "game/core/weapons/targets.h"
#include "game/core/weapons/weaponevents.h"
#include "game/graphics/beamdrawable.h"

#include <algorithm>

namespace {

constexpr KZLogCategory cLog = KZLogCategory::TowerSystem;
constexpr f32 cPiercingPercentage = 5.0f;     // From here on, shots are shown going through shields.
constexpr f32 cShortestStreak = 1.0f / 60.0f; // in seconds of a tracer's flight

// A reply takes a frame, so it is normal for its loop to have ended. A reply for a loop that does not exist is an
// error.
KZLogLevel GetRefusalLevel(const LoopingEffectsController* loop) {
    return loop ? KZLogLevel::Verbose : KZLogLevel::Warning;
}

} // namespace

// Events.

LoopingEffectsController* Tower::GetLoop(TowerEventKind kind) {
    switch (kind) {
        case TowerEventKind::Default:
            return &mFireLoop;
        case TowerEventKind::Idle:
            return &mIdleLoop;
        case TowerEventKind::MobHit:
        case TowerEventKind::ShieldHit:
            return &mHitLoop;
    }
    return nullptr;
}

KZMessageData_MsgResults* Tower::GetResults(TowerEventKind kind) {
    KZMessageData_MsgResults* results = kind == TowerEventKind::Default  ? &mLoopResults
                                        : kind == TowerEventKind::MobHit ? &mResults
                                        : kind == TowerEventKind::Idle   ? &mIdleResults
                                                                         : &mShieldLoopResults;
    results->mID = static_cast<i32>(kind);
    results->mResultsMsgTarget = GetHandle();
    return results;
}

void Tower::AnimationTextEvent(const KZString& text) {
    HandleAnimationEvent(text, GetHandle(),
                         mIdleAnimation >= 0 ? TowerEventKind::Idle : TowerEventKind::Default);
    KZGameObject3D::AnimationTextEvent(text);
}

void Tower::HandleAnimationEvent(std::string_view text, RuntimeHandle object, TowerEventKind kind,
                                 const KZVector3& offset) {
    if (!mTowerDescription || text == "event_rise" || text == "event_retract")
        return;
    const auto length = static_cast<i32>(text.size());

    KZMessageData_MsgResults* results = nullptr;
    if (text.starts_with("event_loop")) {
        LoopingEffectsController* loop = GetLoop(kind);
        if (!loop || !loop->AddEvent(text, object)) {
            KZLogPrintf(
                cLog, KZLogLevel::Verbose,
                "0x%x: Tower::AnimationTextEvent(): Event (%.*s -> %s) ignored because it's not a new event.",
                GetHandle(), length, text.data(), "");
            return;
        }
        results = GetResults(kind);
    }
    if (text == "event_shieldhit" || kind == TowerEventKind::ShieldHit) {
        SpawnShieldImpact(GetHandle(), object, mTowerDescription->mMobTargetNodeName, offset, results);
        return;
    }
    if (text == "event_fire") {
        RequestTracerBurst();
        for (TowerController* controller : mControllers)
            controller->OnFireAnimationEvent();
    }

    const bool usesOffset = text == "event_mobhit" || kind == TowerEventKind::MobHit;
    ForEachMappedEvent(mTowerDescription->mEventMap, text, [&](const KZString& objectEvent) {
        KZLogPrintf(cLog, KZLogLevel::Verbose,
                    "0x%x: Tower::AnimationTextEvent(): Event (%.*s -> %s) Calling TriggerObjectEvent.",
                    GetHandle(), length, text.data(), objectEvent.GetUtf8Ptr());
        PostObjectEvent(object, objectEvent, results, usesOffset ? offset : KZVector3());
    });
}

void Tower::OnTargetHit(KZGameObject3D* target, std::string_view eventName) {
    const Mob* mob = AsMob(target);
    if (!mob)
        return;
    const RuntimeHandle handle = target->GetHandle();
    const bool isLooping = mFireLooping && mTarget == target;

    KZVector3 offset;
    if (mob->GetShieldTotal() > 0.0f) {
        const KZVector3 aimPoint = isLooping
                                       ? GetTargetBonePosition()
                                       : GetTargetNodePosition(target, mTowerDescription->mMobTargetNodeName);
        offset = GetShieldImpactOffset(*mob, GetFirePointPosition(), aimPoint);
        if (isLooping)
            HandleAnimationEvent("event_loop_shieldhit", handle, TowerEventKind::ShieldHit, offset);
        else
            HandleAnimationEvent("event_shieldhit", handle, TowerEventKind::Default, offset);
        if (PiercesShields())
            offset = {};
    }
    if (isLooping)
        OnLoopingHit(target, offset);
    else
        HandleAnimationEvent(eventName, handle, TowerEventKind::Default, offset);
}

void Tower::OnLoopingHit(KZGameObject3D* target, const KZVector3& offset) {
    HandleAnimationEvent("event_loop_mobhit", target->GetHandle(), TowerEventKind::MobHit, offset);
}

// Replies. Whatever no loop accepts is stopped, so that nothing plays on without an owner.

void Tower::HandleMessage(KZMessage* message) {
    if (const auto* played = KZRead<MessageType::SoundPlayed>(message)) {
        if (const auto& [sound, results] = *played; results)
            OnSoundPlayed(sound, *results);
    } else if (const auto* spawned = KZRead<MessageType::ParticleSpawned>(message)) {
        if (spawned->mpMsgResultsPtr)
            OnParticleSpawned(spawned->mpParticleInstancePtr, *spawned->mpMsgResultsPtr);
    }
    if (message->mType == MessageType::SoundPlayed || message->mType == MessageType::ParticleSpawned)
        message->SetHandled();
    if (!message->IsHandled())
        KZGameObject3D::HandleMessage(message);
}

void Tower::OnSoundPlayed(u64 sound, const KZMessageData_MsgResults& results) {
    const auto kind = static_cast<TowerEventKind>(results.mID);
    LoopingEffectsController* loop = kind == TowerEventKind::ShieldHit ? nullptr : GetLoop(kind);
    if (loop && loop->SaveAudioHandle(sound)) {
        KZLogPrintf(cLog, KZLogLevel::Verbose, "HandleMessage() SoundPlayed: %s audio handle %d",
                    kind == TowerEventKind::Default  ? "Save"
                    : kind == TowerEventKind::MobHit ? "MobHit save"
                                                     : "Idle save",
                    static_cast<i32>(sound));
        return;
    }
    KZLogPrintf(cLog, GetRefusalLevel(loop),
                "HandleMessage() SoundPlayed: Unexpected audio msg for audio handle %d",
                static_cast<i32>(sound));
    gpAudioManager->StopSound(sound, 0);
}

void Tower::OnParticleSpawned(KZTypedClass* instance, const KZMessageData_MsgResults& results) {
    auto* particle = dynamic_cast<KZPositionedParticleInstance*>(instance);
    const RuntimeHandle id = particle ? particle->GetHandle() : cNoHandle;
    const auto kind = static_cast<TowerEventKind>(results.mID);
    LoopingEffectsController* loop = GetLoop(kind);
    if (loop && loop->SaveParticle(particle)) {
        KZLogPrintf(cLog, KZLogLevel::Verbose,
                    "0x%x: HandleMessage() ParticleSpawned: %s save particle ptr %0x", GetHandle(),
                    kind == TowerEventKind::Default  ? "Default"
                    : kind == TowerEventKind::MobHit ? "MobHit"
                    : kind == TowerEventKind::Idle   ? "Idle"
                                                     : "ShieldHit",
                    id);
        return;
    }
    KZLogPrintf(cLog, GetRefusalLevel(loop),
                "0x%x: HandleMessage() ParticleSpawned: Unexpected particle msg for particle ptr %0x",
                GetHandle(), id);
    if (particle)
        particle->StopEffect();
}

// Beams and tracers.

bool Tower::PiercesShields() {
    return GetAuraPropertyValue(KZAuraProperty::ShieldPenetrationPercentage) >= cPiercingPercentage;
}

// A beam ends on the target's shield, unless it pierces it.
KZVector3 Tower::GetBeamEndPoint(const KZVector3& from, const KZVector3& to) {
    const Mob* mob = AsMob(mTarget);
    return mob && mob->GetShieldTotal() > 0.0f && !PiercesShields()
               ? to + GetShieldImpactOffset(*mob, from, to)
               : to;
}

void Tower::RequestTracerBurst() {
    if (mTowerDescription->mFiringBeamType != FiringBeamType::Tracers)
        return;
    mTracerBurstRequested = true;
    if (!std::exchange(mTracersFiring, true))
        mTracerDelay = 0.0f;
}

void Tower::UpdateTracers(f32 seconds) {
    if (seconds <= 0.0f)
        return;
    if (std::ranges::none_of(mTracers, &TowerTracer::mActive))
        mTracerDelay = std::max(mTracerDelay - seconds, 0.0f);
    for (TowerTracer& tracer : mTracers)
        if (tracer.mActive)
            tracer.Advance(mTowerDescription->mTracerSpeed * seconds);

    // The last cycle of the fire animation may raise mTracersFiring again after the weapon has stopped.
    const bool isStreaming = mContinuousFire && mTracersFiring && mFiring && mAimOnTarget;
    if ((mTracerBurstRequested || isStreaming) && mTracerDelay <= 0.0f &&
        std::ranges::none_of(mTracers, &TowerTracer::mActive)) {
        mTracerBurstRequested = false;
        StartTracerBurst(seconds);
    }
}

void Tower::StartTracerBurst(f32 seconds) {
    const TowerDescription& description = *mTowerDescription;
    const f32 speed = description.mTracerSpeed;
    if (speed <= 0.0f)
        return;
    mTracerTargetPoint = GetTargetBonePosition();
    if (mContinuousFire) {
        mTracerTargetPoint.z += NextRandomFraction() * description.mTracerMaxTargetOffsetZ;
        mTracerTargetPoint.y += NextRandomFraction() * description.mTracerMaxTargetOffsetXY;
        mTracerTargetPoint.x += NextRandomFraction() * description.mTracerMaxTargetOffsetXY;
    }
    const f32 shortestDelay = description.mTracerMinDelayBetweenTracers;
    mTracerDelay =
        shortestDelay + NextRandomFraction() * (description.mTracerMaxDelayBetweenTracers - shortestDelay);
    const f32 phase = NextRandomFraction();

    for (TowerTracer& tracer : mTracers) {
        const KZVector3 start =
            GetBoneWorldTransform(tracer.mBone >= 0 ? tracer.mBone : mPitchBone).GetTranslation();
        if (mTarget && &tracer == &mTracers.front()) {
            const f32 flightTime = (mTracerTargetPoint - start).Length() / speed;
            mTracerTargetPoint += GetTargetDirection(mTarget) * (GetTargetSpeed(mTarget) * flightTime);
        }
        tracer.Start(start, mTracerTargetPoint, speed * seconds, phase);
    }
}

void Tower::UpdateBeam() {
    if (!mTowerDescription || !mDrawable)
        return;
    const FiringBeamType type = mTowerDescription->mFiringBeamType;
    KZ_ASSERT(type <= FiringBeamType::Tracers, "Tower: Invalid FiringBeam %d", static_cast<i32>(type));
    if (mBeamDrawable) {
        if (type == FiringBeamType::InternalLaser)
            DrawLaser();
        else
            DrawTracers();
        mBeamDrawable->CommitSegments();
    }
}

void Tower::DrawFiringBeam(KZDebugPrimitiveDrawable* drawable) {
    for (const KZBoundingBox& box : std::exchange(mLOSDebugBoxes, {})) {
        KZMatrix44 centre;
        centre.SetTranslation(box.GetCenter());
        if (drawable)
            drawable->AddBox(centre, (box.mMax - box.mMin) * 0.5f, KZColor{1, 1, 0, 1}, cFillWireframe);
    }
    for (TowerController* controller : mControllers)
        controller->DrawFiringEffects();
}

void Tower::DrawLaser() {
    if (const i32 bone = IsDeployed() ? mDrawable->FindBone("l_inside_laser") : -1; bone >= 0) {
        const KZVector3 foot = GetBoneWorldTransform(bone).GetTranslation();
        mBeamDrawable->AddSegment(foot, foot + KZVector3::cUnitZ * mTowerDescription->mInternalBeamHeight);
    }
    if (mFiring) {
        const KZVector3 start = GetFirePointPosition(), end = GetTargetBonePosition();
        mBeamDrawable->AddSegment(
            start, GetBeamEndPoint(start, mTarget ? mTarget->GetGlide().TransformPoint(end) : end));
    }
}

void Tower::DrawTracers() {
    for (const TowerTracer& tracer : mTracers) {
        if (!tracer.mActive)
            continue;
        const KZVector3 head = tracer.GetPoint(tracer.mProgress);
        // Only the last stretch can reach the shield.
        mBeamDrawable->AddSegment(tracer.GetTail(mTowerDescription->mTracerSpeed * cShortestStreak),
                                  tracer.mProgress < 1.0f ? head : GetBeamEndPoint(tracer.mStart, head));
    }
}
