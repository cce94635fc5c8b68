/*
 * Registers the factories of the example's actor, its visual component and its mode.
 */
#include "engine/fileio/kzclasstypes.h"
#include "game/examplemode/exampleactor.h"
#include "game/examplemode/exampleactorvisualcomponent.h"
#include "game/examplemode/examplemode.h"

void InstallExampleModeFactories() {
    KZClassTypes::InstallFactories<ExampleActor, ExampleActorVisualComponent>();
    KZClassTypes::InstallFactories<ExampleMode>();
}
