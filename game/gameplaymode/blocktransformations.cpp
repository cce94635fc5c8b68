/*
 * Keeps a list of events that count down, and steps through a test of the level. Start copies a
 * transformation's events into the list, adds a recalculation after its end and posts the message
 * that triggers it. FixedUpdate advances the test and the list by the same time step and posts
 * whatever has come due. The Serialize methods save and restore both, so either can continue where
 * it stopped.
 */
#include "game/gameplaymode/blocktransformations.h"

#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzpost.h"

#include <algorithm>

namespace {

constexpr f32 cRecalculationDelay = 0.1f; // after the blocks have arrived

} // namespace

void BlockTransformations::Start(const List& transformations, const KZString& name) {
    // If several transformations share the name, the first one is used.
    const auto transformation = std::ranges::find(transformations, name, &BlockTransformEditorData::mName);
    if (transformation == transformations.end())
        return;
    // These are copies, because their times are counted down while the level's own list must keep
    // its values. Events of earlier transformations stay in the list, so several can run at once.
    mPendingEvents.insert(mPendingEvents.end(), transformation->mEvents.begin(),
                          transformation->mEvents.end());
    BlockTransformEvent& last = mPendingEvents.emplace_back();
    // A transformation of 2 seconds has its recalculation due 2.1 seconds from now.
    last.mTime = transformation->mDuration + cRecalculationDelay;
    last.mKind = BlockTransformEvent::Kind::RecalculatePathGraph;
    KZPost<MessageType::TriggerBlockTransformation>(cNoHandle, cSubscribers, name);
}

void BlockTransformations::FixedUpdate(const List& transformations, f32 deltaTime, RuntimeHandle sender) {
    if (mIsTesting)
        UpdateTest(transformations, deltaTime, sender);

    // The due events leave the list first, because one of them may start another transformation.
    KZArray<BlockTransformEvent> due;
    for (BlockTransformEvent& event : mPendingEvents) {
        event.mTime -= deltaTime;
        if (event.mTime <= 0.0f)
            due.push_back(event);
    }
    // The times have been lowered already, so the same test removes exactly the events that were
    // copied.
    std::erase_if(mPendingEvents, [](const BlockTransformEvent& event) { return event.mTime <= 0.0f; });
    // Events due in the same step are posted in the order they were added, not by their times.
    for (const BlockTransformEvent& event : due) {
        if (event.mKind == BlockTransformEvent::Kind::RecalculatePathGraph)
            KZPost<MessageType::RecalculatePathGraph>(sender, cSubscribers);
        else
            KZPost<MessageType::TriggerObjectEvent>(sender, cSubscribers, event.mEventName, nullptr,
                                                    KZVector3());
    }
}

// The first transformation is the blocks' home position, so the test only waits for its duration.
void BlockTransformations::UpdateTest(const List& transformations, f32 deltaTime, RuntimeHandle sender) {
    // A step of zero length must not get in: mTestTime would stay at 0, and the same
    // transformation would be triggered again in the next step.
    if (mTestIndex < transformations.size() && deltaTime > 0.0f) {
        const BlockTransformEditorData& transformation = transformations[mTestIndex];
        // The time is exactly 0 only in a transformation's first step, so each is triggered once.
        if (mTestTime == 0.0f && mTestIndex != 0)
            KZPost<MessageType::TriggerBlockTransformation>(sender, cSubscribers, transformation.mName);
        mTestTime += deltaTime;
        // With steps of 0.3 seconds, a duration of 1 second ends in the fourth step, at 1.2. The
        // extra 0.2 is dropped, and the next transformation starts from 0 in the following step.
        if (mTestTime >= transformation.mDuration) {
            KZPost<MessageType::RecalculatePathGraph>(sender, cSubscribers);
            ++mTestIndex;
            mTestTime = 0.0f;
        }
    }
    // A level without transformations arrives here at once, so its test ends in the first step.
    if (mTestIndex >= transformations.size()) {
        mIsTesting = false;
        mTestIndex = 0;
    }
}

bool BlockTransformations::SerializeTest(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    // Reading and writing share these calls and so their order. Changing it would make data that
    // is already stored unreadable.
    return KZSerialize(context, stream, isWriting, &mIsTesting) &&
           KZSerialize(context, stream, isWriting, &mTestTime) &&
           KZSerialize(context, stream, isWriting, &mTestIndex);
}

bool BlockTransformations::SerializePendingEvents(KZSerializeContext* context, KZStream* stream,
                                                  bool isWriting) {
    if (!KZSerialize(context, stream, isWriting, &mPendingEvents))
        return false;
    // The kind is not stored, but only the recalculation has no name.
    for (BlockTransformEvent& event : mPendingEvents) {
        // Any event read without a name becomes a recalculation, so ordinary events must have one.
        if (!isWriting && event.mEventName.IsEmpty())
            event.mKind = BlockTransformEvent::Kind::RecalculatePathGraph;
    }
    return true;
}
