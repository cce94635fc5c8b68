#include "engine/fileio/kzclasstypes.h"
#include "game/core/world/gameworld.h"
#include "game/core/world/gameworldasset.h"
#include "game/core/world/gameworldeditorproperties.h"

void InstallWorldFactories() {
    KZClassTypes::InstallFactories<GameWorld, GameWorldAsset>();
    KZClassTypes::InstallFactories<GameWorldEditorProperties, KZMessageData_GameWorldProperties>();
}
