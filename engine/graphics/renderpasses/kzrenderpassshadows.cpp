#include "engine/graphics/renderpasses/kzrenderpassshadows.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/kzpostprocess.h"
#include "engine/graphics/kzscreensegment.h"

#include <algorithm>

KZRenderPassShadows::KZRenderPassShadows(u32 size) : KZRenderPass(KZPass::ObjectShadows), mSize(size) {
    mColorTargets = {{KZTextureFormat::RG16}};
    mDepth = Depth::Own;
    mClearFlags = cClearColor | cClearDepth | cClearStencil;
    mClearColor = KZColor::cWhite;
}

void KZRenderPassShadows::CreateRenderTargets(KZRenderContext* /*renderContext*/) {
    if (mBlurred)
        return;
    KZRenderPass::CreateRenderTargets(mSize, mSize, nullptr);
    const auto create = [&](u32 width, u32 height) {
        auto targets = KZRef<KZRenderTargetSet>::Adopt(gpGraphicsDevice->CreateRenderTargetSet());
        targets->SetSize(width, height);
        targets->CreateColorTarget(0, mColorTargets[0].mFormat, 0);
        return targets;
    };
    const u32 blurredSize = std::min(mSize, cLargestBlurredSize);
    mBlurredAcross = create(blurredSize, mSize);
    mBlurred = create(blurredSize, blurredSize);
}

KZTexture* KZRenderPassShadows::GetColorTexture(u32 /*index*/) const {
    return mBlurred->GetColorTarget(0);
}

KZViewport KZRenderPassShadows::GetViewport() const {
    return GetScreenSegment().GetValues().mSeenShadows.GetViewport();
}

void KZRenderPassShadows::EndRender(KZGraphicsDeviceContext* context) {
    KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::Models);
    if (!effect)
        return;
    const f32 texel = 1 / static_cast<f32>(mSize);
    const auto blur = [&](KZTexture* source, KZRenderTargetSet* target, const KZVector4& offsets) {
        const KZEffectValues values(context, effect);
        values.Set("gSeenUVScaleAndBias", GetScreenSegment().GetValues().mSeenShadows.GetUVScaleAndBias());
        values.Set("gSamplerShadow", source);
        values.Set("gGauss9Offset", offsets);
        context->SetRenderTargetSet(target);
        gpGraphicsManager->GetFullScreenQuad().Draw(context, effect, "ShadowBlur");
    };
    blur(KZRenderPass::GetColorTexture(), mBlurredAcross, KZGetBlurOffsets(texel, 0));
    blur(mBlurredAcross->GetColorTarget(0), mBlurred, KZGetBlurOffsets(0, texel));
}
