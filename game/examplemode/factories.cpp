#include "engine/fileio/kzclasstypes.h"
#include "game/examplemode/exampleactor.h"
#include "game/examplemode/exampleactorvisualcomponent.h"

void InstallExampleModeFactories() {
    KZClassTypes::InstallFactories<ExampleActor, ExampleActorVisualComponent>();
}
