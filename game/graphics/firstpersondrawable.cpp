#include "game/graphics/firstpersondrawable.h"

#include "engine/graphics/models/kzmodelrenderdata.h"

void FirstPersonDrawable::BuildTechniqueTable(KZEffect* effect, bool rebuild) {
    if (rebuild)
        mTechnique = effect->FindTechnique("FirstPersonArms", true);
}

// The technique reads bone weights, which a rigid mesh does not have.
void FirstPersonDrawable::SetupMaterials(KZGrannyMeshRenderData* group,
                                         KZTechniqueAttributes /*attributes*/) {
    if (group->IsSkinned())
        group->SetTechnique(KZPass::TranslucentGeometry, mTechnique);
}
