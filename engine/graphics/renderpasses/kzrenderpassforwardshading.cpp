#include "engine/graphics/renderpasses/kzrenderpassforwardshading.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/lights/kzlightmanager.h"

void KZRenderPassForwardShading::BeginRender(KZGraphicsDeviceContext* context) {
    KZRenderPass::BeginRender(context);
    for (const KZStandardEffect effect : {KZStandardEffect::Models, KZStandardEffect::Terrain})
        if (KZEffect* loaded = gpGraphicsManager->GetEffect(effect))
            gpLightManager->SetLightingValues(context, loaded);
}
