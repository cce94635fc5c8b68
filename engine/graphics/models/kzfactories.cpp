#include "engine/fileio/kzclasstypes.h"
#include "engine/graphics/models/batchedmeshmanagerdrawable.h"
#include "engine/graphics/models/kzgrannydrawablebase.h"
#include "engine/graphics/models/kzgrannymodel.h"
#include "engine/graphics/models/kzinstancedgrannydrawable.h"
#include "engine/graphics/models/kzmaterialdescription.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"

void InstallModelFactories() {
    KZClassTypes::InstallFactories<KZAnimationSettings, KZAnimationBucketSettings, KZAnimationSettingsList>();
    KZClassTypes::InstallFactories<KZMaterialChannelDescription, KZMaterialDescription,
                                   KZMaterialListDescription>();
    KZClassTypes::InstallFactories<KZModelInstanceLOD, KZModelInstanceAttachedEffect,
                                   KZModelInstanceDescription>();
    KZClassTypes::InstallFactories<KZGrannyModelAsset, KZGrannyMesh, KZGrannyAnimationController>();
    KZClassTypes::InstallFactories<KZGrannyDrawable, KZInstancedGrannyDrawable, BatchedMesh,
                                   BatchedMeshManagerDrawable>();
    KZClassTypes::InstallFactories<KZGrannyDrawableBase>();
}
