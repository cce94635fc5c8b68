#pragma once

// Lists of mission events: a mission's script, and events that run by name.

#include "engine/fileio/kzrecord.h"
#include "game/core/descriptions/missionevents.h"

struct MissionScriptDescription : KZSerializable {
    KZArray<KZOwned<MissionScriptEvent>> mScriptEvents;

    KZ_RECORD(MissionScriptDescription, KZSerializable, 0, 0x4B737A79, mScriptEvents)
};

struct Event : KZSerializable {
    KZString mName;
    KZArray<KZOwned<MissionScriptEvent>> mScriptEvents;

    KZ_RECORD(Event, KZSerializable, 0, 0xB227517F, mName, mScriptEvents)
};

struct EventsDescription : KZSerializable {
    KZArray<KZOwned<Event>> mEvents;

    KZ_RECORD(EventsDescription, KZSerializable, 0, 0x17A0189F, mEvents)
};
