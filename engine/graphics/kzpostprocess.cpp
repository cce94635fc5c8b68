#include "engine/graphics/kzpostprocess.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"
#include "engine/threads/kzframeclock.h"

#include <algorithm>

KZVector4 KZGetBlurOffsets(f32 texelX, f32 texelY) {
    constexpr f32 cFar = 3.20057f;
    constexpr f32 cNear = 1.35604f;
    return {cFar * texelX, cFar * texelY, cNear * texelX, cNear * texelY};
}

bool KZPostProcessGBufferFog::Render(KZGraphicsDeviceContext* context, KZTexture* /*picture*/,
                                     const KZScreenSegment& /*segment*/) {
    const KZFogSettings& distant = gpLightManager->GetRenderedEnvironment().mFogSettings;
    const KZGBufferFogSettings& ground = gpLightManager->GetRenderedEnvironment().mGBufferFogSettings;
    KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::PostProcessGBufferFog);
    if (!effect || !(distant.mFogEnabled || ground.mFogEnabled))
        return false;
    const KZEffectValues values(context, effect);
    values.Set("gSamplerDepth", context->GetDepthNormalTexture());
    if (distant.mFogEnabled) {
        values.Set("kFogColor", distant.mColor);
        values.Set("kFogDistances", KZVector2(distant.mNearDistance, distant.mFarDistance));
        values.Set("kFogIntensities", KZVector2(distant.mNearIntensity, distant.mFarIntensity));
        gpGraphicsManager->GetFullScreenQuad().Draw(context, effect, "DistanceFog");
    }
    if (ground.mFogEnabled) {
        values.Set("gSamplerSky", gpGraphicsManager->GetSkyTexture());
        values.Set("gWorldMatrix", gpGraphicsManager->GetSkyRotation());
        values.Set("kFogBaseZ", ground.mBaseZ);
        values.Set("kHeightFalloff", ground.mHeightFalloff);
        values.Set("kFogDensity", ground.mDensity);
        values.Set("kFogColor", ground.mColor);
        gpGraphicsManager->GetFullScreenQuad().Draw(context, effect, "Fog");
    }
    return true;
}

bool KZPostProcessLUT::IsIdle() const {
    return !gpLightManager->GetRenderedEnvironment().mColorLUT;
}

bool KZPostProcessLUT::Render(KZGraphicsDeviceContext* context, KZTexture* picture,
                              const KZScreenSegment& /*segment*/) {
    KZTexture* table = gpLightManager->GetRenderedEnvironment().mColorLUT;
    KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::PostProcessLUT);
    u32 width, height, depth = 1;
    if (!effect || !table || !table->GetDimensions(&width, &height, &depth))
        return false;
    // Black maps to the centre of the first texel, and white to the centre of the last.
    const KZVector3 texel(1 / static_cast<f32>(width), 1 / static_cast<f32>(height),
                          1 / static_cast<f32>(depth));
    const KZEffectValues values(context, effect);
    values.Set("gSamplerBase", picture);
    values.Set("gSamplerLUT", table);
    values.Set("gLUTScale", KZVector3(1, 1, 1) - texel);
    values.Set("gLUTOffset", texel * 0.5f);
    gpGraphicsManager->GetFullScreenQuad().Draw(context, effect, "RenderLUT");
    return true;
}

// Bloom.

void KZPostProcessBloom::CreateRenderTargets(KZRenderContext* renderContext) {
    mMotionTarget = nullptr;
    mLevels.clear();
    const u32 quality = gpGraphicsManager->GetQuality().mBloom;
    for (u32 shift = 2; quality != 0 && shift <= (quality == 1 ? 2u : 6u); shift += 2) {
        Level& level = mLevels.emplace_back();
        const u32 roundUp = (1 << shift) - 1;
        for (KZRef<KZRenderTargetSet>& targets : level.mTargets) {
            targets = KZRef<KZRenderTargetSet>::Adopt(gpGraphicsDevice->CreateRenderTargetSet());
            targets->SetSize((renderContext->mWidth + roundUp) >> shift,
                             (renderContext->mHeight + roundUp) >> shift);
            targets->CreateColorTarget(0, KZTextureFormat::R11G11B10Float, 0);
        }
    }
}

bool KZPostProcessBloom::Render(KZGraphicsDeviceContext* context, KZTexture* picture,
                                const KZScreenSegment& segment) {
    KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::PostProcessBloom);
    if (!effect || !picture)
        return false;
    const KZLightEnvironment& light = gpLightManager->GetRenderedEnvironment();
    const KZBloomSettings& bloom = light.mBloomSettings;
    const bool hasBloom = light.IsBloomEnabled() && !mLevels.empty();
    const KZRenderPass* distortion =
        context->GetCurrentRenderContext()->GetPass(KZPass::ParticleEffectsDistortion);
    picture = BlurMotion(context, picture);

    const KZEffectValues values(context, effect);
    values.Set("gBloomThreshold", bloom.mThreshold);
    values.Set("gBloomScale", bloom.mScale);
    values.Set("gBloomLowScale", bloom.mLowScale);
    values.Set("gBloomHighScale", bloom.mHighScale);
    values.Set("gBloomHighBias", (bloom.mLowScale - bloom.mHighScale) * bloom.mThreshold);
    values.Set("gExposure", bloom.mExposure);
    values.Set("gDistortionScale", gpGraphicsManager->GetSettings().mDistortionScale);
    values.Set("gHiResUVScaleAndBias", segment.GetTile().GetUVScaleAndBias());
    // The tiles of a screenshot reuse the bloom that was computed for the whole image.
    if (hasBloom && !gpGraphicsManager->IsDrawingTiles())
        RenderBloom(context, effect, picture);

    values.Set("gSamplerBaseLight", picture);
    values.Set("gSamplerBloom", hasBloom ? mLevels[0].mTargets[0]->GetColorTarget(0) : nullptr);
    values.Set("gSamplerDistortion", distortion ? distortion->GetColorTexture() : nullptr);
    const i32 technique = effect->FindTechniqueVariant("Final", {hasBloom, distortion != nullptr});
    gpGraphicsManager->GetFullScreenQuad().Draw(context, effect, technique);
    return true;
}

KZTexture* KZPostProcessBloom::BlurMotion(KZGraphicsDeviceContext* context, KZTexture* picture) {
    const KZGraphicsSettings& settings = gpGraphicsManager->GetSettings();
    KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::PostProcessMotionBlur);
    KZTexture* depth = context->GetDepthNormalTexture(); // null in forward shading
    u32 width, height;
    if (!settings.mMotionBlurEnabled || !effect || !depth || gpGraphicsManager->IsDrawingTiles() ||
        !picture->GetDimensions(&width, &height))
        return picture;
    if (!mMotionTarget) {
        mMotionTarget = KZRef<KZRenderTargetSet>::Adopt(gpGraphicsDevice->CreateRenderTargetSet());
        mMotionTarget->SetSize(width, height);
        mMotionTarget->CreateColorTarget(0, KZTextureFormat::R11G11B10Float, 0);
    }
    const KZRef<KZRenderTargetSet> target = context->GetRenderTargetSet();
    const KZEffectValues values(context, effect);
    values.Set("gSamplerBase", picture);
    values.Set("gSamplerDepth", depth);
    // The shader compares the camera with that of two frames ago.
    values.Set("gMotionBlurScale", settings.mMotionBlurScale / std::max(2 * gFrameDeltaTime, 0.001f));
    values.Set("gMotionBlurMaxVelocity", settings.mMotionBlurMaxVelocity);
    context->SetRenderTargetSet(mMotionTarget);
    gpGraphicsManager->GetFullScreenQuad().Draw(context, effect, "RenderMotionBlur");
    context->SetRenderTargetSet(target);
    return mMotionTarget->GetColorTarget(0);
}

void KZPostProcessBloom::RenderBloom(KZGraphicsDeviceContext* context, KZEffect* effect,
                                     KZTexture* picture) const {
    const KZRef<KZRenderTargetSet> target = context->GetRenderTargetSet();
    for (std::size_t i = 0; i < mLevels.size(); ++i)
        Draw(context, effect, i == 0 ? "Highpass" : "GaussDownsample",
             i == 0 ? picture : mLevels[i - 1].mTargets[0]->GetColorTarget(0), mLevels[i].mTargets[0]);
    for (std::size_t i = mLevels.size(); i-- > 0;) {
        Blur(context, effect, mLevels[i]);
        if (i > 0)
            Draw(context, effect, "Accumulate", mLevels[i].mTargets[0]->GetColorTarget(0),
                 mLevels[i - 1].mTargets[0]);
    }
    context->SetRenderTargetSet(target);
}

void KZPostProcessBloom::Blur(KZGraphicsDeviceContext* context, KZEffect* effect, const Level& level) const {
    const KZRef<KZRenderTargetSet>& a = level.mTargets[0];
    const KZRef<KZRenderTargetSet>& b = level.mTargets[1];
    const KZEffectValues values(context, effect);
    values.Set("gGauss9Offset", KZGetBlurOffsets(1 / static_cast<f32>(a->GetWidth()), 0));
    Draw(context, effect, "GaussBlur9", a->GetColorTarget(0), b);
    values.Set("gGauss9Offset", KZGetBlurOffsets(0, 1 / static_cast<f32>(a->GetHeight())));
    Draw(context, effect, "GaussBlur9", b->GetColorTarget(0), a);
}

void KZPostProcessBloom::Draw(KZGraphicsDeviceContext* context, KZEffect* effect, const char* technique,
                              KZTexture* source, KZRenderTargetSet* target) const {
    constexpr f32 cDownsample = 1.64458f;
    u32 width, height;
    source->GetDimensions(&width, &height);
    const KZEffectValues values(context, effect);
    values.Set("gGaussDownsampleOffset",
               KZVector2(cDownsample / static_cast<f32>(width), cDownsample / static_cast<f32>(height)));
    values.Set("gSamplerBloom", source);
    context->SetRenderTargetSet(target);
    gpGraphicsManager->GetFullScreenQuad().Draw(context, effect, technique);
}
