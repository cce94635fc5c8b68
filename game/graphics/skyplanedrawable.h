#pragma once

// A textured square that stands in front of each camera and turns with it, as a backdrop. It is drawn with the
// sky, and not at all until it has a texture.

#include "engine/graphics/kztechniquedrawable.h"
#include "engine/graphics/primitives/kzquadmesh.h"

class SkyPlaneDrawable : public KZTechniqueDrawable {
public:
    KZRef<KZTexture> mTexture;
    f32 mDistance = 0.0f; // from the camera, measured on the ground
    f32 mHalfSize = 0.0f;
    f32 mVerticalOffset = 0.0f;

    KZMatrix44 ComputeWorldMatrix(const KZMatrix44& cameraMatrix) const;

    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    KZQuadMesh mQuad;

    KZ_CLASS(SkyPlaneDrawable, KZDrawable)
};
