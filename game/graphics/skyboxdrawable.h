#pragma once

// The sky, behind everything else. It draws nothing until it has a texture. Give the graphics manager the same
// texture and rotation, so that water and fog match it.

#include "engine/graphics/kztechniquedrawable.h"

class SkyBoxMesh : public KZMeshBase {
public:
    void Draw(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const {
        mBox.Draw(context, effect, passCount);
    }

private:
    KZTriangleMesh<KZPackedVector3> mBox = BuildBoxMesh();

    KZ_CLASS(SkyBoxMesh, KZMeshBase)
};

class SkyBoxDrawable : public KZTechniqueDrawable {
public:
    void SetTexture(KZTexture* texture) { mTexture = texture; }

    KZVector3 mRotationAngles; // in degrees
    KZMatrix44 GetRotation() const;

    bool Submit() override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    KZRef<KZTexture> mTexture;
    SkyBoxMesh mMesh;

    KZ_CLASS(SkyBoxDrawable, KZDrawable)
};
