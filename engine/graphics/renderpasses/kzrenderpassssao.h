#pragma once

#include "engine/graphics/renderpasses/kzrenderpass.h"

// Screen-space ambient occlusion. It estimates how much of the sky nearby geometry hides from each pixel,
// which darkens corners and adds contact shadows.
class KZRenderPassSSAO : public KZRenderPass {
public:
    KZRenderPassSSAO();

    void CreateRenderTargets(KZRenderContext* renderContext) override;

protected:
    void EndRender(KZGraphicsDeviceContext* context) override;

private:
    KZRef<KZRenderTargetSet> mBlurTargets;

    KZ_CLASS(KZRenderPassSSAO, KZRenderPass)
};
