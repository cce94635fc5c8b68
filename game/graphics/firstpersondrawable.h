#pragma once

// A model of the player's own arms. It is never culled, and every mesh is drawn over the lit scene with the
// technique "FirstPersonArms" or its rigid variant, which apply the sun's light themselves.

#include "engine/graphics/models/kzgrannydrawable.h"

class FirstPersonDrawable : public KZGrannyDrawable {
public:
    void BuildTechniqueTable(KZEffect* effect, bool rebuild) override;
    bool IsAlwaysVisible() const override { return true; }

protected:
    void SetupMaterials(KZGrannyMeshRenderData* group, KZTechniqueAttributes attributes) override;

private:
    i32 mSkinnedTechnique = -1, mRigidTechnique = -1;

    KZ_CLASS(FirstPersonDrawable, KZGrannyDrawable)
};
