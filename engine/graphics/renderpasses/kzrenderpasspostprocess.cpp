#include "engine/graphics/renderpasses/kzrenderpasspostprocess.h"

#include "engine/graphics/kzgraphicsmanager.h"

void KZRenderPassPostProcess::CreateRenderTargets(KZRenderContext* renderContext) {
    if (mPostProcess)
        mPostProcess->CreateRenderTargets(renderContext);
    KZRenderPass::CreateRenderTargets(renderContext);
}

void KZRenderPassPostProcess::BeginRender(KZGraphicsDeviceContext* context) {
    if (mpReader) {
        const KZViewport& viewport = GetScreenSegment().GetViewport();
        mRendersToBackBuffer = mpReader->mRendersToBackBuffer && mpReader->mPostProcess->IsIdle() &&
                               viewport.mWidth == 1 && viewport.mHeight == 1;
    }
    KZRenderPass::BeginRender(context);
}

u32 KZRenderPassPostProcess::RenderBuckets(KZGraphicsDeviceContext* context) {
    if (!mPostProcess || !mpSource)
        return 0;
    KZTexture* picture = mpSource->GetColorTexture();
    if (!mPostProcess->Render(context, picture, GetScreenSegment()) && !mpParent)
        gpGraphicsManager->DrawFullScreenQuad(context, picture);
    return 0;
}
