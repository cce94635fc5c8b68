#include "engine/graphics/renderpasses/kzrenderpasspostprocess.h"

#include "engine/graphics/kzgraphicsmanager.h"

void KZRenderPassPostProcess::CreateRenderTargets(KZRenderContext* renderContext) {
    mPostProcess->CreateRenderTargets(renderContext);
    KZRenderPass::CreateRenderTargets(renderContext);
}

u32 KZRenderPassPostProcess::RenderBuckets(KZGraphicsDeviceContext* context) {
    KZTexture* picture = mpSource->GetColorTexture();
    if (!mPostProcess->Render(context, picture, GetScreenSegment()) && !mpParent)
        gpGraphicsManager->DrawFullScreenQuad(context, picture);
    return 0;
}
