#include "engine/fileio/kzclasstypes.h"
#include "game/core/blocks/blockeditorproperties.h"

void InstallBlockFactories() {
    KZClassTypes::InstallFactories<RoadEdgeEditorProperties, BlockParticleEffectEditorProperties,
                                   BlockEditorProperties, BuildableBlockEditorProperties,
                                   LightBlockEditorProperties, PowerCoreHousingBlockEditorProperties,
                                   RoadBlockEditorProperties, SpawnBlockEditorProperties,
                                   MultiBlockEditorProperties, MultiBlockSameIdEditorProperties>();
}
