#include "engine/fileio/kzclasstypes.h"
#include "game/core/paths/heatmapdrawable.h"
#include "game/core/paths/mobpathdrawable.h"
#include "game/core/paths/pathsystem.h"

void InstallPathFactories() {
    KZClassTypes::InstallFactories<PathNode, PathEdge, PathGraph, PathSystem>();
    KZClassTypes::InstallFactories<HeatMapDrawable, MobPathDrawable>();
}
