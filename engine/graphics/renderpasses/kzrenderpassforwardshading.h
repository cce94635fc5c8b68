#pragma once

#include "engine/graphics/renderpasses/kzrenderpass.h"

// Draws models and terrain in their final colours. They are lit by the sun and sky values that this pass sets
// or, in deferred lighting, by the accumulated light.
class KZRenderPassForwardShading : public KZRenderPass {
public:
    using KZRenderPass::KZRenderPass;

protected:
    void BeginRender(KZGraphicsDeviceContext* context) override;

    KZ_CLASS(KZRenderPassForwardShading, KZRenderPass)
};
