/*
 * Keeps a table from event names to events and runs the steps of an event when its name is
 * triggered. Files are requested by LoadEventAsset, wait in mEventAssets until their data is
 * there, and are then merged into mEvents in the order of the requests. Triggers come in as direct
 * calls or through HandleMessage, and both end in RunEvent. The nesting count is shared by all
 * tables, because one event can trigger another in a different table.
 */
#include "game/core/missions/eventssystem.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "game/core/descriptions/missionscript.h"

#include <algorithm>

// Null until other code sets it. Nothing in this file creates the table.
EventsSystem* gEventsSystem = nullptr;

namespace {

constexpr KZLogCategory cLog = KZLogCategory::EventsSystem;

// Events trigger each other inside the call, also from table to table. Once they nest this deep, they are
// taken for a loop and nothing more runs until the outermost one has returned.
constexpr u32 cMaxDepth = 16;
// Both variables are shared by all tables: a count for each table would miss a loop that passes
// through several. They have no lock and rely on all events running in the update job.
u32 gDepth = 0;
bool gIsUnwinding = false;

// An event that triggers itself runs at depths 0 to 15. The next call finds gDepth at 16, reports
// the loop and sets gIsUnwinding. Its own steps are then skipped, and each outer call stops before
// its next step, so the remaining steps of the whole chain are dropped.
template <class Function>
void RunEvent(const Event& event, Function&& execute) {
    // The exchange makes sure that one loop is reported once, even if several tables react to the
    // same trigger at this depth.
    if (gDepth == cMaxDepth && !std::exchange(gIsUnwinding, true))
        KZLogPrintf(cLog, KZLogLevel::Error, "The event \"%s\" keeps triggering itself and has been stopped.",
                    event.mName.GetUtf8Ptr());
    ++gDepth;
    // The flag is tested before each step, because the step that has just run may have set it.
    for (size_t i = 0; i < event.mScriptEvents.size() && !gIsUnwinding; ++i) {
        // A null entry also gives null here, so it is caught by the assertion and skipped like a
        // step of the wrong type.
        const auto* immediate = dynamic_cast<const ImmediateMissionEvent*>(event.mScriptEvents[i].Get());
        if (KZ_ASSERT(immediate, "Only Immediate type events allowed for EventsSystem"))
            execute(*immediate);
    }
    // Only the outermost call clears the flag. If an inner call did so, its callers would go on
    // with their steps and start the loop again.
    if (--gDepth == 0)
        gIsUnwinding = false;
}

} // namespace

EventsSystem::~EventsSystem() {
    Reset();
}

void EventsSystem::Reset() {
    KZLogPrintf(cLog, KZLogLevel::Verbose, "EventsSystem::Reset() : Clearing out events.");
    // The list is emptied before the first release, so code that runs during a release does not
    // find assets that are about to go.
    for (const KZAsset* asset : std::exchange(mEventAssets, {})) {
        if (asset)
            gpAssetManager->ReleaseAsset(asset->GetRadId());
    }
    mNumTakenIn = 0;
    mEvents.clear();
    // The owner is forgotten as well. Set mOwnerId again after a Reset, or the events of a
    // TriggerEvent message run without a source.
    mOwnerId = cNoHandle;
}

// Filling the table.

void EventsSystem::LoadEventAsset(const KZFileName& fileName) {
    KZLogPrintf(cLog, KZLogLevel::Info, "Loading event asset ( \"%s\" )", fileName.GetUtf8Ptr());
    KZAsset* asset = gpAssetManager->RequestAsset(fileName, this);
    if (!asset) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "Failed to load asset \"%s\".", fileName.GetUtf8Ptr());
        return;
    }
    // The request has taken another reference to an asset that is already in the list. It is given
    // back at once, so that Reset can release each entry exactly once.
    if (std::ranges::any_of(mEventAssets, [=](const KZAsset* held) { return held == asset; })) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "*********** Loading event asset multiple times: ( \"%s\" )",
                    fileName.GetUtf8Ptr());
        gpAssetManager->ReleaseAsset(asset->GetRadId());
        return;
    }
    mEventAssets.push_back(asset);
    TakeInLoadedAssets();
}

bool EventsSystem::IsLoaded() {
    // True for a table without files. A file counts as soon as it has been taken in, even if its
    // content turned out to be of the wrong type.
    return mNumTakenIn == mEventAssets.size();
}

void EventsSystem::OnAssetLoaded(KZAsset* asset, bool success) {
    if (!success)
        KZLogPrintf(cLog, KZLogLevel::Warning, "Failed to load asset \"%s\".",
                    asset->GetFileName().GetUtf8Ptr());
    // Whichever file has arrived, the whole queue is tried, because files behind it may have been
    // waiting for it.
    TakeInLoadedAssets();
}

// Files are merged in the order in which they were requested, so that load timing does not decide between two events
// with the same name.
void EventsSystem::TakeInLoadedAssets() {
    for (; mNumTakenIn < mEventAssets.size(); ++mNumTakenIn) {
        const KZAsset* asset = mEventAssets[mNumTakenIn];
        // Stops instead of skipping. If A and B are requested and B arrives first, the loop halts
        // at A. When A arrives, both are merged, A first, so A's event wins where they share a
        // name.
        if (!asset || !asset->HasData())
            return;
        TakeIn(*asset);
    }
}

void EventsSystem::TakeIn(const KZAsset& asset) {
    const char* name = asset.GetFileName().GetUtf8Ptr();
    const auto* data = dynamic_cast<const KZSerializedDataAsset*>(&asset);
    // Two things can fail: the asset is not a serialized data asset, or the object in it is not an
    // EventsDescription. The error text below tells them apart.
    if (const auto* description =
            data ? dynamic_cast<const EventsDescription*>(data->GetObject()) : nullptr) {
        KZLogPrintf(cLog, KZLogLevel::Verbose, "Processing asset \"%s\".", name);
        AddEvents(*description, &asset);
    } else {
        KZLogPrintf(cLog, KZLogLevel::Error, "Failed to serialize asset %s\"%s\".",
                    data ? "as an events description " : "", name);
    }
}

// A file that is read again may have other events in other places, so the whole table is filled anew.
void EventsSystem::OnAssetReloaded(u32 assetId) {
    const auto isReloaded = [=](const KZAsset* asset) { return asset && asset->GetRadId() == assetId; };
    if (std::ranges::none_of(mEventAssets, isReloaded))
        return;
    mEvents.clear();
    // Goes through the same files in the same order as before, so the same file wins a shared
    // name. Files still waiting are left to TakeInLoadedAssets.
    for (size_t i = 0; i < mNumTakenIn; ++i)
        TakeIn(*mEventAssets[i]);
}

// The table keeps pointers to the events, not copies, so the description has to stay alive for as
// long as its events are to be found.
void EventsSystem::AddEventsDescription(EventsDescription* description) {
    if (description)
        AddEvents(*description, nullptr);
}

void EventsSystem::AddEvents(const EventsDescription& description, const KZAsset* asset) {
    for (Event* event : description.mEvents) {
        // try_emplace leaves an existing entry alone, which is what keeps the first of two events
        // with one name. Null events are passed over without a message.
        if (!event || mEvents.try_emplace(event->mName, event).second)
            continue;
        const KZString origin = asset ? KZFormat("events file \"%s\"", asset->GetFileName().GetUtf8Ptr())
                                      : KZString("an EventsDescription without an asset");
        KZLogPrintf(KZLogCategory::Scripting, KZLogLevel::Warning,
                    "*********** Duplicate event name, \"%s\", found when loading %s.",
                    event->mName.GetUtf8Ptr(), origin.GetUtf8Ptr());
    }
}

// Running events.

const Event* EventsSystem::FindEvent(const KZString& name) const {
    const auto found = mEvents.find(name);
    return found != mEvents.end() ? found->second.Get() : nullptr;
}

// The order is that of the hash map, so callers cannot rely on it. The function must not add or
// remove events, since that could invalidate the iteration.
void EventsSystem::ForEachEvent(const std::function<void(const Event&)>& function) const {
    for (const auto& [name, event] : mEvents) {
        if (event)
            function(*event);
    }
}

void EventsSystem::TriggerEvent(const KZString& name, RuntimeHandle source, KZMessageData_MsgResults* results,
                                const KZVector3& offset) {
    KZLogPrintf(cLog, KZLogLevel::Verbose, "Triggering event \"%s\".", name.GetUtf8Ptr());
    const Event* event = FindEvent(name);
    if (!event) {
        KZLogPrintf(cLog, KZLogLevel::Verbose, "TriggerEvent called for nonexistent event: %s",
                    name.GetUtf8Ptr());
        return;
    }
    RunEvent(*event, [&](const ImmediateMissionEvent& step) {
        // The offset reaches only steps that spawn particles. All other steps run without it.
        if (step.IsA(SpawnParticlesMissionEvent::cTypeHash))
            static_cast<const SpawnParticlesMissionEvent&>(step).ExecuteWithOffset(source, results, offset);
        else
            step.Execute(source, results);
    });
}

// Every table hears every trigger and most lack the name, so all of these lines are verbose.
void EventsSystem::TriggerPositionEvent(RuntimeHandle source, const KZString& name,
                                        const KZVector3& position) {
    const Event* event = FindEvent(name);
    if (!event) {
        KZLogPrintf(cLog, KZLogLevel::Verbose, "TriggerPositionEvent called for nonexistent event: %s",
                    name.GetUtf8Ptr());
        return;
    }
    KZLogPrintf(cLog, KZLogLevel::Verbose, "Triggering positioned event \"%s\" at pos \"%.2f , %.2f , %.2f\"",
                name.GetUtf8Ptr(), position.x, position.y, position.z);
    // Steps are run through ExecuteAtPosition, not Execute. A step whose class does not override
    // it only writes a log line, so an event can do less here than when triggered by name alone.
    RunEvent(*event, [&](const ImmediateMissionEvent& step) { step.ExecuteAtPosition(source, position); });
}

void EventsSystem::RegisterMessages() {
    // Each type here has its branch in HandleMessage. A new message needs both.
    Subscribe(MessageType::AssetReloaded);
    Subscribe(MessageType::TriggerEvent);
    Subscribe(MessageType::TriggerObjectEvent);
    Subscribe(MessageType::TriggerPositionEvent);
}

// The branches differ in the source they pass on: a plain TriggerEvent runs on behalf of mOwnerId,
// the object and position messages on behalf of their sender.
void EventsSystem::HandleMessage(KZMessage* message) {
    if (const KZString* eventName = KZRead<MessageType::TriggerEvent>(message)) {
        TriggerEvent(*eventName, mOwnerId, nullptr, KZVector3());
    } else if (const auto* values = KZRead<MessageType::TriggerObjectEvent>(message)) {
        const auto& [name, results, offset] = *values;
        TriggerEvent(name, message->mSender, results, offset);
    } else if (const KZMessageData_PositionEvent* event =
                   KZRead<MessageType::TriggerPositionEvent>(message)) {
        KZLogPrintf(
            cLog, KZLogLevel::Verbose,
            "EventsSystem:: Received message: TriggerPositionEvent: for eventname %s at position %.2f %.2f "
            "%.2f",
            event->mEventName.GetUtf8Ptr(), event->mEventPos.x, event->mEventPos.y, event->mEventPos.z);
        TriggerPositionEvent(message->mSender, event->mEventName, event->mEventPos);
    } else if (const auto* reloaded = KZRead<MessageType::AssetReloaded>(message)) {
        OnAssetReloaded(std::get<u32>(*reloaded));
    }
    // No branch above returns, so the base class also gets the messages that were dealt with here,
    // unless they are marked as handled.
    if (!message->IsHandled())
        KZAssetLoader::HandleMessage(message);
}
