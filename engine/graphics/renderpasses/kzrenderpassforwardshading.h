#pragma once

#include "engine/graphics/renderpasses/kzrenderpass.h"

// Models and terrain that reckon their light themselves: this pass tells their effects about it.
class KZRenderPassForwardShading : public KZRenderPass {
public:
    using KZRenderPass::KZRenderPass;

protected:
    void BeginRender(KZGraphicsDeviceContext* context) override;

    KZ_CLASS(KZRenderPassForwardShading, KZRenderPass)
};
