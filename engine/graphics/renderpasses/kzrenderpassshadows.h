#pragma once

#include "engine/graphics/renderpasses/kzrenderpass.h"

// The shadow map: how far from the sun things are, and the square of that, blurred. One serves all screen
// segments, each in its turn.
class KZRenderPassShadows : public KZRenderPass {
public:
    // Once blurred, a larger map has nothing to show that this size could not hold.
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
