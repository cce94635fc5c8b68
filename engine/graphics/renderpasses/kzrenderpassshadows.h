#pragma once

#include "engine/graphics/renderpasses/kzrenderpass.h"

// Draws the shadow map, which holds the blurred depth from the sun and its square. All screen segments use
// the same map in turn.
class KZRenderPassShadows : public KZRenderPass {
public:
    // After blurring, a larger map has no detail that this size could not hold.
    static constexpr u32 cLargestBlurredSize = 2048;

    explicit KZRenderPassShadows(u32 size);

    void CreateRenderTargets(KZRenderContext* renderContext) override;
    KZTexture* GetColorTexture(u32 index = 0) const override;

protected:
    KZViewport GetViewport() const override;
    void EndRender(KZGraphicsDeviceContext* context) override;

private:
    const u32 mSize;
    KZRef<KZRenderTargetSet> mBlurredAcross;
    KZRef<KZRenderTargetSet> mBlurred;

    KZ_CLASS(KZRenderPassShadows, KZRenderPass)
};
