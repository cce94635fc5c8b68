#include "game/graphics/firstpersondrawable.h"

#include "engine/graphics/models/kzmodelrenderdata.h"

void FirstPersonDrawable::BuildTechniqueTable(KZEffect* effect, bool rebuild) {
    if (!rebuild)
        return;
    mSkinnedTechnique = effect->FindTechnique("FirstPersonArms", true);
    mRigidTechnique = effect->FindTechnique("FirstPersonArms_Rigid", false);
}

void FirstPersonDrawable::SetupMaterials(KZGrannyMeshRenderData* group,
                                         KZTechniqueAttributes /*attributes*/) {
    group->SetTechnique(KZPass::TranslucentGeometry,
                        group->IsSkinned() ? mSkinnedTechnique : mRigidTechnique);
}
