#include "engine/graphics/particleeffects/kzparticleeffectdrawable.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"

namespace {

constexpr f32 cDepthOfLayer = 100.0f;

// Batches with the same key share a bucket, and so a technique.
u32 GetSortKey(const KZParticleBatch& batch) {
    const bool distorts = KZHasAny(batch.mRenderFlags, KZParticleRenderFlags::Distortion);
    const bool isInstanced = batch.mForm == KZParticleForm::Instances;
    return (0x90u + batch.mIsIntense + 2 * batch.mIgnoresDepth + 4 * !isInstanced + 8 * distorts) << 24;
}

} // namespace

void KZParticleEffectDrawable::BeginFrame(const KZParticleSystem& system, const KZVector3& position,
                                          u32 segmentMask) {
    Frame& frame = mFrames.Update();
    frame.mpRenderer = &system.GetRenderer();
    frame.mIsDebugRendering = system.IsDebugRendering();
    frame.mBatches.clear();
    frame.mVertexData.clear();
    mLights.clear();
    mSegmentMask = segmentMask;
    for (u32 segment = 0; segment < cMaxNumScreenSegments; ++segment) {
        const KZParticleView& view = system.GetView(segment);
        mDepths[segment] = -(position - view.mPosition).Dot(view.mDirection);
    }
}

void KZParticleEffectDrawable::AddEmitter(const KZParticleEmitterInstance& emitter, const KZColor& tint) {
    const KZParticleEmitterData& data = emitter.GetData();
    const std::span<const std::byte> bytes = emitter.GetForm() == KZParticleForm::Instances
                                                 ? std::as_bytes(emitter.GetInstanceRecords())
                                                 : std::as_bytes(emitter.GetVertices());
    Frame& frame = mFrames.Update();
    frame.mBatches.push_back({
        .mTexture = data.mTexture ? data.mTexture->GetTexture() : nullptr,
        .mTint = tint,
        .mTintStrength = emitter.GetTintStrength(),
        .mFrameStep = data.GetFrameStep(),
        .mFadeStart =
            data.mMaxVisibleDistance > 0.0f ? data.mMaxVisibleDistance - data.mFadeOutRange : cMaxFloat,
        .mInverseFadeRange = data.mFadeOutRange > 0.0001f ? 1.0f / data.mFadeOutRange : 1.0f,
        .mDepthBlend = data.mDepthBlend,
        .mRenderFlags = data.mRenderFlags,
        .mCount = emitter.GetVisibleCount(),
        .mFirstByte = static_cast<u32>(frame.mVertexData.size()),
        .mByteCount = static_cast<u32>(bytes.size()),
        .mForm = emitter.GetForm(),
        .mSortLayer = data.mSortLayer,
        .mIsIntense = data.mIntense,
        .mIgnoresDepth = data.mDisableZTesting,
        .mAlignsToMotion = data.mAngleAlign,
        .mFacesCamera = data.mParticleFacing != KZParticleFacing::Fixed,
        .mFlipX = data.mFlipX,
        .mFlipY = data.mFlipY,
    });
    frame.mVertexData.insert(frame.mVertexData.end(), bytes.begin(), bytes.end());
    mLights.insert(mLights.end(), emitter.GetLights().begin(), emitter.GetLights().end());
}

bool KZParticleEffectDrawable::Submit() {
    KZBucketRenderableInfo info;
    info.mEffect = gpGraphicsManager->GetEffect(KZStandardEffect::ParticleEffects);
    if (!KZDrawable::Submit() || !info.mEffect)
        return false;
    info.mDrawable = this;
    info.mSegmentMask = mSegmentMask;
    info.mUserValue = 0;
    for (const KZParticleBatch& batch : mFrames.Update().mBatches) {
        info.mSortKey = GetSortKey(batch);
        for (u32 segment = 0; segment < cMaxNumScreenSegments; ++segment)
            info.mSortValues[segment] = batch.mSortLayer * cDepthOfLayer + mDepths[segment];
        if (KZHasAny(batch.mRenderFlags, KZParticleRenderFlags::Particles))
            gpGraphicsManager->AddBucketRenderable(KZPass::ParticleEffectsColor, info);
        if (KZHasAny(batch.mRenderFlags, KZParticleRenderFlags::Distortion))
            gpGraphicsManager->AddBucketRenderable(KZPass::ParticleEffectsDistortion, info);
        ++info.mUserValue;
    }
    if (!mLights.empty()) {
        if (!mLightDrawable)
            mLightDrawable = std::make_unique<KZPointLightDrawable>();
        mLightDrawable->SetInstances(mLights);
        mLightDrawable->Submit();
    }
    return true;
}

u32 KZParticleEffectDrawable::BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                                             KZBucketRenderable* item) {
    const Frame& frame = mFrames.Render();
    return frame.mpRenderer->BeginTechnique(context, *pass, item->GetEffect(),
                                            frame.mBatches[item->mUserValue], frame.mIsDebugRendering);
}

void KZParticleEffectDrawable::Render(KZGraphicsDeviceContext* context, KZRenderPass* /*pass*/, u32 passCount,
                                      KZBucketRenderable* item) {
    const Frame& frame = mFrames.Render();
    const KZParticleBatch& batch = frame.mBatches[item->mUserValue];
    frame.mpRenderer->Draw(context, passCount, batch, &frame.mVertexData[batch.mFirstByte]);
}
