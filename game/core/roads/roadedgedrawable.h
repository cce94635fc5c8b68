#pragma once

// Draws the pieces of one road edge with the effect of the models. Only the Update job changes it.

#include "game/core/roads/roadedgemesh.h"

class RoadEdgeDrawable : public KZTechniqueDrawable {
public:
    ~RoadEdgeDrawable() override;

    // Takes over a mesh that KZCreate made.
    void AddMesh(RoadEdgeMesh* mesh);
    // The meshes live until the end of the frame, because Render may be drawing them.
    void ClearMeshes();
    const KZArray<RoadEdgeMesh*>& GetMeshes() const { return mMeshes; }

    KZVector3 mOffset; // how far the road has moved since it was built

    bool Submit() override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    struct Techniques {
        i32 mSolid = -1;
        i32 mDepthNormal = -1; // only deferred lighting has it
        i32 mShadows = -1;
    };

    Techniques SetMaterial(KZEffect* effect, const KZMaterialDescription& material);

    KZArray<RoadEdgeMesh*> mMeshes;
    KZSphere mBounds;

    KZ_CLASS(RoadEdgeDrawable, KZDrawable)
};
