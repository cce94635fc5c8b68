#pragma once

#include "engine/graphics/renderpasses/kzrenderpass.h"

// Models and terrain in their final colours: lit by what this pass tells their effects about sun and sky or, in
// deferred lighting, by the light that the lights have added up.
class KZRenderPassForwardShading : public KZRenderPass {
public:
    using KZRenderPass::KZRenderPass;

protected:
    void BeginRender(KZGraphicsDeviceContext* context) override;

    KZ_CLASS(KZRenderPassForwardShading, KZRenderPass)
};
