#include "engine/fileio/kzclasstypes.h"
#include "game/core/world/gameworldeditorproperties.h"

void InstallWorldFactories() {
    KZClassTypes::InstallFactories<GameWorldEditorProperties, KZMessageData_GameWorldProperties>();
}
