#include "engine/fileio/kzclasstypes.h"
#include "engine/graphics/models/kzanimationsettings.h"
#include "engine/graphics/models/kzmaterialdescription.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"

void InstallModelFactories() {
    KZClassTypes::InstallFactories<KZAnimationSettings, KZAnimationBucketSettings, KZAnimationSettingsList>();
    KZClassTypes::InstallFactories<KZMaterialChannelDescription, KZMaterialDescription,
                                   KZMaterialListDescription>();
    KZClassTypes::InstallFactories<KZModelInstanceLOD, KZModelInstanceAttachedEffect,
                                   KZModelInstanceDescription>();
}
