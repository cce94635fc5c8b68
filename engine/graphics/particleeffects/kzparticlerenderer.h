#pragma once

// The buffers, techniques and shader parameters that all particles are drawn with. The particle system owns
// it, and only the render thread uses it. It creates its buffers at the first draw.

#include "engine/graphics/particleeffects/kzparticleemitterinstance.h"

// What one emitter shows in one frame.
struct KZParticleBatch {
    KZRef<KZTexture> mTexture;
    KZColor mTint;
    f32 mTintStrength;
    f32 mFrameStep;
    f32 mFadeStart, mInverseFadeRange; // for fading with distance from the camera
    f32 mDepthBlend;
    KZParticleRenderFlags mRenderFlags;
    u32 mCount; // the number of particles, or of a ribbon's vertex pairs
    u32 mFirstByte, mByteCount;
    KZParticleForm mForm;
    u8 mSortLayer;
    bool mIsIntense, mIgnoresDepth, mAlignsToMotion, mFacesCamera, mFlipX, mFlipY;
};

class KZParticleRenderer {
public:
    KZ_MEMORY(Particles);

    // Begins the technique for batches like this one, and returns its number of passes.
    u32 BeginTechnique(KZGraphicsDeviceContext* context, const KZRenderPass& pass, KZEffect* effect,
                       const KZParticleBatch& batch, bool isDebugRendering);
    void Draw(KZGraphicsDeviceContext* context, u32 passCount, const KZParticleBatch& batch,
              const std::byte* vertices);

private:
    // The parameters that change from batch to batch. An effect may lack any of them.
    struct Parameters {
        KZShaderParameterTexture* mpTexture;
        KZShaderParameterColor* mpTint;
        KZShaderParameterBool* mpAlignToMotion;
        KZShaderParameterVector3 *mpRight, *mpUp;
        KZArray<KZShaderParameterFloat*> mNumbers;
    };

    void CreateRenderResources();
    void FindParameters(KZEffect* effect);
    void SetShaderParameters(KZGraphicsDeviceContext* context, const KZParticleBatch& batch);

    KZRef<KZGraphicsBuffer> mIndexBuffer;
    KZRef<KZGraphicsBuffer> mCornerBuffers[4];              // indexed by flip Y + 2 * flip X
    KZRef<KZGraphicsBuffer> mVertexBuffer, mInstanceBuffer; // refilled for each batch

    KZRef<KZEffect> mEffect;
    KZShaderParameterBundle mBundle;
    Parameters mParameters{};
    KZVector3 mCameraRight, mCameraUp;
};
