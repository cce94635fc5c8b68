#include "game/core/blocks/ownercolors.h"

#include "engine/graphics/models/kzmodelinstancedescription.h"
#include "engine/networking/kzplayers.h"

u32 GetOwnersMaterialIndex(const KZModelInstanceDescription* model, u32 playerId) {
    const bool hasTwo = model && !model->mModels.empty() && model->mModels[0].mMaterialListName.size() > 1;
    return hasTwo && MapPlayerIdToLocal(playerId) == 2 ? 1 : 0;
}
