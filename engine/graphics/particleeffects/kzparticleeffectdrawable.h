#pragma once

// Draws the effect instance that owns it. In each frame, the instance passes it the visible emitters. It
// copies their vertices, so the render thread never reads an instance or its effect data.

#include "engine/graphics/particleeffects/kzparticlerenderer.h"

class KZParticleSystem;

class KZParticleEffectDrawable : public KZDrawable {
public:
    // Call BeginFrame once in a frame, then AddEmitter for each emitter, then Submit.
    void BeginFrame(const KZParticleSystem& system, const KZVector3& position, u32 segmentMask);
    void AddEmitter(const KZParticleEmitterInstance& emitter, const KZColor& tint);
    bool Submit() override;

    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;
    void Render(KZGraphicsDeviceContext* context, KZRenderPass* pass, u32 passCount,
                KZBucketRenderable* item) override;

private:
    struct Frame {
        KZParticleRenderer* mpRenderer = nullptr;
        bool mIsDebugRendering = false;
        KZArray<KZParticleBatch> mBatches;
        KZArray<std::byte, KZAllocationCategory::Particles> mVertexData;
    };

    KZFrameSides<Frame> mFrames;
    u32 mSegmentMask = 0;
    f32 mDepths[cMaxNumScreenSegments] = {}; // negative, so that far effects are drawn first
    KZArray<KZPointLightInstance> mLights;
    std::unique_ptr<KZPointLightDrawable> mLightDrawable;

    KZ_CLASS(KZParticleEffectDrawable, KZDrawable)
};
