// The animations of a block, the events that they trigger, and the effects on its bones.

#include "game/core/blocks/block.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/graphics/particleeffects/kzpositionedparticleinstance.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/descriptions/missionscript.h"

KZGrannyAnimationController* Block::GetAnimationController() const {
    return mDrawable && GetModelDescription() ? mDrawable->GetAnimationController() : nullptr;
}

void Block::PlayAnimationByHandle(i32 handle, KZAnimationLoopState loop) {
    KZGrannyAnimationController* controller = GetAnimationController();
    const KZAnimationSettings* animation =
        controller && handle != cNoAnimation ? GetModelDescription()->GetAnimation(handle) : nullptr;
    if (!animation)
        return;
    KZAnimationPlaySettings settings = KZAnimationPlaySettings::From(*animation);
    if (loop != KZAnimationLoopState::AsAnimation)
        settings.mLoop = loop == KZAnimationLoopState::Loop;
    controller->PlayAnimation(handle, settings);
}

void Block::PlayAnimationSettings(const KZAnimationSettings* settings, KZAnimationLoopState loop) {
    if (settings)
        PlayAnimationByName(settings->mName, loop);
}

void Block::PlayAnimationByName(const KZString& name, KZAnimationLoopState loop) {
    if (const KZModelInstanceDescription* model = GetModelDescription())
        PlayAnimationByHandle(model->GetAnimationBucketIndex(name), loop);
}

void Block::PlayAnimationFromBucket(const KZString& bucketName, KZAnimationLoopState loop) {
    // A group may hold plain scenery as well, which has no buckets to search.
    const KZModelInstanceDescription* model = GetModelDescription();
    if (model && model->GetAnimationCount() > 0)
        PlayAnimationByHandle(model->ChooseAnimationFromBucket(bucketName), loop);
}

void Block::PlayOnLoadAnimation() {
    if (mDescription && !mDescription->mOnLoadAnimationBucketName.IsEmpty())
        PlayAnimationFromBucket(mDescription->mOnLoadAnimationBucketName, KZAnimationLoopState::AsAnimation);
}

void Block::PlayAnimationByIndex(i32 index) {
    if (!GetAnimationController())
        return;
    const i32 count = static_cast<i32>(GetModelDescription()->GetAnimationCount());
    mAnimationIndex = index < 0 ? count - 1 : index < count ? index : -1;
    if (mAnimationIndex >= 0)
        PlayAnimationByHandle(mAnimationIndex, KZAnimationLoopState::AsAnimation);
    else
        StopAnimation();
}

void Block::StopAnimation() {
    if (KZGrannyAnimationController* controller = GetAnimationController())
        controller->StopAllAnimations();
    mAnimationIndex = -1;
}

void Block::AnimationTextEvent(const KZString& text) {
    KZGameObject3D::AnimationTextEvent(text);
    if (text == "event_rise" || text == "event_retract") {
        if (mDrawable)
            mDrawable->SetEnabled(text == "event_rise");
        return;
    }
    if (!mDescription)
        return;

    const auto trigger = [&](const KZString& eventName) {
        KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Verbose,
                    "Block::AnimationTextEvent(): Event (%s -> %s) Calling TriggerObjectEvent.",
                    text.GetUtf8Ptr(), eventName.GetUtf8Ptr());
        KZPost<MessageType::TriggerObjectEvent>(GetHandle(), cSubscribers, eventName, nullptr, KZVector3());
    };
    bool isMapped = false;
    for (const KZStringPair& entry : mDescription->mEventMap) {
        if (entry.mKey != text)
            continue;
        isMapped = true;
        if (!entry.mValue.IsEmpty())
            trigger(entry.mValue);
        else
            KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Verbose,
                        "Block::AnimationTextEvent(): Event (%s) found in event map without a remapped event "
                        "resulting in no action.",
                        text.GetUtf8Ptr());
    }
    if (!isMapped)
        trigger(text);
}

void Block::StartAttachedParticleEffects() {
    if (!mDrawable || !mDescription)
        return;
    if (!mAttachedParticleEffects.empty() && !mDrawable->GetAnimationController())
        mDrawable->CreateModelInstance(true); // The effects need the bones' poses.
    for (const KZStringPair& entry : mAttachedParticleEffects) {
        const KZString& boneName = entry.mKey;
        const KZString& effectName = entry.mValue;
        if (boneName.IsEmpty() || effectName.IsEmpty())
            continue;
        // These names come from the map, so a wrong one is bad data and no assertion.
        KZParticleEffectData* effect =
            gpParticleSystem ? gpParticleSystem->FindEffectData(effectName) : nullptr;
        const i32 bone = FindBone(boneName);
        if (!effect)
            KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Error,
                        "Unable to find attached particle effect (%s) for block id (%d)",
                        effectName.GetUtf8Ptr(), mDescription->mId);
        else if (bone < 0)
            KZLogPrintf(KZLogCategory::BlockContent, KZLogLevel::Error,
                        "Unable to find bone (%s) for attached particle effect (%s) for block id (%d)",
                        boneName.GetUtf8Ptr(), effectName.GetUtf8Ptr(), mDescription->mId);
        else
            mParticleInstances.push_back(PlayEffectOnBone(effect, bone, false, KZVector3()));
    }
    mEffectsStopped = false;
}

void Block::StopAttachedParticleEffects() {
    for (KZAttachedParticleInstance* instance : std::exchange(mParticleInstances, {})) {
        if (instance)
            instance->StopEffect();
    }
    mEffectsStopped = true;
}

EventsDescription* Block::GetEvents() const {
    return mEventsDescription;
}

void Block::SetEvents(EventsDescription* events) {
    if (!events || events->mEvents.empty()) {
        gpObjectManager->AddToDeleteList(std::exchange(mEventsDescription, nullptr));
        return;
    }
    if (!mEventsDescription)
        mEventsDescription = KZCreate<EventsDescription>();
    KZCopySerializable(events, mEventsDescription);
}
