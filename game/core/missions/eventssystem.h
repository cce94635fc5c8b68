#pragma once

// A table of named events. Each name stands for a list of mission events that run at once when the name is
// triggered. The game, each mission and each block with events has a table of its own. Every table hears the
// messages TriggerEvent, TriggerObjectEvent and TriggerPositionEvent, and runs the event if it has the name.
// Update job only.

#include "engine/assets/kzassetloader.h"
#include "engine/fileio/kzfilename.h"
#include "engine/math/kzvector.h"

#include <functional>

struct Event;
struct EventsDescription;
struct KZMessageData_MsgResults;

class EventsSystem : public KZAssetLoader {
public:
    ~EventsSystem() override;

    // If two events have the same name, the first one is kept.
    void LoadEventAsset(const KZFileName& fileName);
    // The caller keeps ownership of the description.
    void AddEventsDescription(EventsDescription* description);
    void Reset();

    // The events run on behalf of the source object. The results, which may be null, come back with the
    // messages SoundPlayed and ParticleSpawned.
    void TriggerEvent(const KZString& name, RuntimeHandle source, KZMessageData_MsgResults* results,
                      const KZVector3& offset);
    void TriggerPositionEvent(RuntimeHandle source, const KZString& name, const KZVector3& position);

    void ForEachEvent(const std::function<void(const Event&)>& function) const;

    bool IsLoaded() override;
    void OnAssetLoaded(KZAsset* asset, bool success) override;
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    bool Serialize(KZSerializeContext*, KZStream*, bool) override { return true; }

    RuntimeHandle mOwnerId = cNoHandle; // the source of the events that a TriggerEvent message runs

private:
    void TakeInLoadedAssets();
    void TakeIn(const KZAsset& asset);
    void OnAssetReloaded(u32 assetId);
    void AddEvents(const EventsDescription& description, const KZAsset* asset);
    const Event* FindEvent(const KZString& name) const;

    KZArray<KZSafePtr<KZAsset>> mEventAssets; // each holds a reference
    size_t mNumTakenIn = 0;
    KZHashMap<KZString, KZSafePtr<Event>> mEvents;

    KZ_CLASS(EventsSystem, KZAssetLoader)
};

// The table for events that belong to no mission, such as the sounds of the user interface.
extern EventsSystem* gEventsSystem;
