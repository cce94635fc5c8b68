#include "engine/fileio/kzclasstypes.h"
#include "game/core/blocks/annotationsdrawable.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/blocks/blockeditorproperties.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/blocks/lightblock.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"

void InstallBlockFactories() {
    KZClassTypes::InstallFactories<BlockContent, Block, BuildableBlock, LightBlock, PowerCoreHousingBlock,
                                   SpawnBlock>();
    KZClassTypes::InstallFactories<AnnotationsDrawable>();
    KZClassTypes::InstallFactories<RoadEdgeEditorProperties, BlockParticleEffectEditorProperties,
                                   BlockEditorProperties, BuildableBlockEditorProperties,
                                   LightBlockEditorProperties, PowerCoreHousingBlockEditorProperties,
                                   RoadBlockEditorProperties, SpawnBlockEditorProperties,
                                   MultiBlockEditorProperties, MultiBlockSameIdEditorProperties>();
}
