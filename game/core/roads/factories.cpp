#include "engine/fileio/kzclasstypes.h"
#include "game/core/roads/roadblock.h"
#include "game/core/roads/roadedge.h"
#include "game/core/roads/roadedgedrawable.h"

void InstallRoadFactories() {
    KZClassTypes::InstallFactories<RoadBlock, RoadEdge, RoadEdgeMesh, RoadEdgeDrawable>();
}
