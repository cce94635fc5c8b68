#include "engine/fileio/kzclasstypes.h"
#include "game/core/mobs/behavior.h"
#include "game/core/mobs/drawbeamcontainer.h"
#include "game/core/mobs/mobsystem.h"

void InstallMobFactories() {
    KZClassTypes::InstallFactories<MobSystem, Mob, PathMovementController>();
    KZClassTypes::InstallFactories<Behavior, ChargeBehavior, RegenerateBehavior, DrawBeamBehavior,
                                   DrawBeamContainer>();
}
