#include "engine/graphics/renderpasses/kzrenderpassshadows.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/kzpostprocess.h"

KZRenderPassShadows::KZRenderPassShadows(u32 size) : KZRenderPass(KZPass::ObjectShadows), mSize(size) {
    mColorTargets = {{KZTextureFormat::RG16}};
    mDepth = Depth::Own;
    mClearFlags = cClearColor | cClearDepth | cClearStencil;
    mClearColor = KZColor::cWhite;
}

void KZRenderPassShadows::CreateRenderTargets(KZRenderContext* /*renderContext*/) {
    if (mBlurTargets)
        return;
    KZRenderPass::CreateRenderTargets(mSize, mSize, nullptr);
    mBlurTargets = KZRef<KZRenderTargetSet>::Adopt(gpGraphicsDevice->CreateRenderTargetSet());
    mBlurTargets->SetSize(mSize, mSize);
    mBlurTargets->CreateColorTarget(0, mColorTargets[0].mFormat, 0);
}

void KZRenderPassShadows::EndRender(KZGraphicsDeviceContext* context) {
    KZEffect* effect = gpGraphicsManager->GetEffect(KZStandardEffect::Models);
    if (!effect)
        return;
    const f32 texel = 1 / static_cast<f32>(mSize);
    const auto blur = [&](KZRenderTargetSet* source, KZRenderTargetSet* target, const KZVector4& offsets) {
        const KZEffectValues values(context, effect);
        values.Set("gSamplerShadow", source->GetColorTarget(0));
        values.Set("gGauss9Offset", offsets);
        context->SetRenderTargetSet(target);
        gpGraphicsManager->GetFullScreenQuad().Draw(context, effect, "ShadowBlur");
    };
    blur(GetRenderTargetSet(), mBlurTargets, KZGetBlurOffsets(texel, 0));
    blur(mBlurTargets, GetRenderTargetSet(), KZGetBlurOffsets(0, texel));
}
