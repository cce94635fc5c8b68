#include "engine/graphics/renderpasses/kzrenderpassforwardshading.h"

#include "engine/graphics/effectsframework/kzeffectvalues.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightmanager.h"

void KZRenderPassForwardShading::BeginRender(KZGraphicsDeviceContext* context) {
    KZRenderPass::BeginRender(context);
    for (const KZStandardEffect standard : {KZStandardEffect::Models, KZStandardEffect::Terrain}) {
        KZEffect* effect = gpGraphicsManager->GetEffect(standard);
        if (!effect)
            continue;
        const KZEffectValues values(context, effect);
        if (gpGraphicsManager->GetRenderMode() == KZRenderMode::DeferredLighting) {
            const KZRenderPass* lights =
                context->GetCurrentRenderContext()->GetPass(KZPass::GBufferAccumulation);
            values.Set("gSamplerLight", lights->GetColorTexture());
        } else {
            gpLightManager->SetLightingValues(context, effect);
            gpLightManager->SetReflectionMapValues(context, effect);
            values.Set("gOutputGamma", mRendersToBackBuffer ? 1 / 2.2f : 1.0f);
        }
    }
}
