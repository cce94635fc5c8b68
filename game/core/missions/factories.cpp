/*
 * Registers the event table and the mission system with the class registry.
 */
#include "engine/fileio/kzclasstypes.h"
#include "game/core/missions/eventssystem.h"
#include "game/core/missions/missionsystem.h"

void InstallMissionFactories() {
    KZClassTypes::InstallFactories<EventsSystem, MissionSystem>();
}
