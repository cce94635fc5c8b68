#include "engine/graphics/renderpasses/kzrenderpassssao.h"

#include "engine/graphics/effectsframework/kzeffectvalues.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightmanager.h"

#include <numbers>

KZRenderPassSSAO::KZRenderPassSSAO() : KZRenderPass(KZPass::ScreenSpaceAmbientOcclusion) {
    mColorTargets = {{KZTextureFormat::R8}};
    mDepth = Depth::None;
}

void KZRenderPassSSAO::CreateRenderTargets(KZRenderContext* renderContext) {
    const u32 divisor = gpGraphicsManager->GetQuality().mSsao == 1 ? 2 : 1;
    const u32 width = std::max(renderContext->mWidth / divisor, 1u);
    const u32 height = std::max(renderContext->mHeight / divisor, 1u);
    KZRenderPass::CreateRenderTargets(width, height, nullptr);
    mBlurTargets = KZRef<KZRenderTargetSet>::Adopt(gpGraphicsDevice->CreateRenderTargetSet());
    mBlurTargets->SetSize(width, height);
    mBlurTargets->CreateColorTarget(0, KZTextureFormat::R8, 0);
}

// Returns the sample offsets. There are 16 groups, one for each pixel of a 4 x 4 block. Each group has four
// points in four directions, at 1/4, 1/2, 3/4 and all of the radius.
static const std::array<KZVector4, 64>& GetSampleOffsets() {
    static const std::array<KZVector4, 64> cOffsets = [] {
        constexpr u32 cTurns[16] = {0, 12, 8, 4, 10, 6, 2, 14, 3, 15, 11, 7, 9, 5, 1, 13};
        std::array<KZVector4, 64> offsets;
        for (u32 i = 0; i < 16; ++i) {
            const f32 angle = static_cast<f32>(cTurns[i]) * std::numbers::pi_v<f32> / 8;
            const f32 s = std::sin(angle);
            const f32 c = std::cos(angle);
            offsets[4 * i] = {0.25f * s, 0.25f * c, 0, 0};
            offsets[4 * i + 1] = {-0.5f * c, 0.5f * s, 0, 0};
            offsets[4 * i + 2] = {-0.75f * s, -0.75f * c, 0, 0};
            offsets[4 * i + 3] = {c, -s, 0, 0};
        }
        return offsets;
    }();
    return cOffsets;
}

void KZRenderPassSSAO::EndRender(KZGraphicsDeviceContext* context) {
    KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::Lighting);
    // A tile cannot sample beyond its edges, so tiles reuse the result for the whole image.
    if (!effect || gpGraphicsManager->IsDrawingTiles())
        return;
    const KZAmbientOcclusionSettings& settings =
        gpLightManager->GetRenderedEnvironment().mAmbientOcclusionSettings;
    const auto width = static_cast<f32>(mBlurTargets->GetWidth());
    const auto height = static_cast<f32>(mBlurTargets->GetHeight());
    const f32 scale = settings.mStrength / (1 - settings.mThreshold);
    const KZFullScreenQuad& quad = gpGraphicsManager->GetFullScreenQuad();

    gpLightManager->SetScreenTextures(context, effect);
    const KZEffectValues values(context, effect);
    values.Set("gOcclusionScale", scale);
    values.Set("gOcclusionBias", -scale * settings.mThreshold);
    values.Set("gRadiusScale", KZVector2(settings.mRadius, width / height * settings.mRadius));
    values.Set("gTargetDimensions", KZVector2(width, height));
    values.SetArray("gSampleOffsets", GetSampleOffsets().data(), sizeof GetSampleOffsets());
    quad.Draw(context, effect, "RenderScreenSpaceAmbientOcclusionGBuffer");

    const auto blur = [&](KZRenderTargetSet* source, KZRenderTargetSet* target, const KZVector4& offsets) {
        values.Set("gSamplerSSAO", source->GetColorTarget(0));
        values.Set("gPyramidOffsets", offsets);
        context->SetRenderTargetSet(target);
        quad.Draw(context, effect, "AmbientOcclusionBlur");
    };
    constexpr f32 cFar = 10.0f / 3.0f;
    constexpr f32 cNear = 10.0f / 7.0f;
    blur(GetRenderTargetSet(), mBlurTargets, {cFar / width, 0, cNear / width, 0});
    blur(mBlurTargets, GetRenderTargetSet(), {0, cFar / height, 0, cNear / height});
}
