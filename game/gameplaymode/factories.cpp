#include "engine/fileio/kzclasstypes.h"
#include "game/gameplaymode/gameplaymode.h"
#include "game/gameplaymode/menumode.h"

void InstallGameplayModeFactories() {
    KZClassTypes::InstallFactories<GameplayMode, MenuMode>();
}
