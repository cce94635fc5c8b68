/*
 * Registers PowerCoreSystem and PowerCore with the engine's class factories.
 */
#include "engine/fileio/kzclasstypes.h"
#include "game/core/powercores/powercoresystem.h"

void InstallPowerCoreFactories() {
    KZClassTypes::InstallFactories<PowerCoreSystem, PowerCore>();
}
