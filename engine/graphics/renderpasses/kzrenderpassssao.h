#pragma once

#include "engine/graphics/renderpasses/kzrenderpass.h"

// How much of the sky each point of the picture sees past what is near it: dark corners and contact shadows.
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
