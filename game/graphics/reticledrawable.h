#pragma once

// Two turning textures on the ground, which also show through whatever stands there. The owner sets the members
// at any time in the Update and submits it in every frame that shows it.

#include "engine/graphics/kztechniquedrawable.h"

// The box that covers the cylinder on the screen.
class ReticleMesh : public KZMeshBase {
public:
    // "RenderReticle" fades out with height, "RenderReticleDepthProjected" does not.
    void SetTechnique(const KZString& name) { mTechniqueName = name; }
    const KZString& GetTechnique() const { return mTechniqueName; }

    void Draw(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const {
        mBox.Draw(context, effect, passCount);
    }

private:
    KZString mTechniqueName = "RenderReticle";
    KZTriangleMesh<KZPackedVector3> mBox = BuildBoxMesh();

    KZ_CLASS(ReticleMesh, KZMeshBase)
};

class ReticleDrawable : public KZTechniqueDrawable {
public:
    KZRef<KZTexture> mTexture1; // a layer without a texture is left out
    KZRef<KZTexture> mTexture2;
    KZVector3 mPosition;
    f32 mRadius = 1.0f;
    f32 mHeight = 1.0f;
    f32 mFadeStartHeightRatio = 0.5f;
    f32 mRotationSpeed1 = 0.0f; // in turns per second
    f32 mRotationSpeed2 = 0.0f;
    bool mIsLocal = false; // the other player's reticle has two gaps

    // It exists from the start, so its technique can be set at once.
    ReticleMesh* GetMesh() { return &mMesh; }

    bool Submit() override;
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    ReticleMesh mMesh;

    KZ_CLASS(ReticleDrawable, KZDrawable)
};
