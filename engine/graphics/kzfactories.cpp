#include "engine/fileio/kzclasstypes.h"
#include "engine/graphics/kzdrawable.h"
#include "engine/graphics/kzenginesettings.h"
#include "engine/graphics/kzfontasset.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "engine/graphics/kzgraphicssettings.h"
#include "engine/graphics/kzmeshbase.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/lights/kzlightdrawables.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/graphics/primitives/kzdrawablelinelist.h"
#include "engine/graphics/primitives/kzquaddrawable.h"
#include "engine/graphics/renderpasses/kzrenderpass.h"
#include "engine/graphics/renderpasses/kzrenderpassforwardshading.h"
#include "engine/graphics/renderpasses/kzrenderpasspostprocess.h"
#include "engine/graphics/renderpasses/kzrenderpassshadows.h"
#include "engine/graphics/renderpasses/kzrenderpassssao.h"
#include "engine/graphics/renderpasses/kzrenderpassvideoplayers.h"

// Creates a pass whose constructor takes arguments.
template <class Pass, auto... Arguments>
static void InstallPassFactory() {
    KZClassTypes::sRecords[Pass::cClassIndex].mFactory = []() -> KZTypedClass* {
        return new Pass(Arguments...);
    };
}

void InstallGraphicsFactories() {
    KZClassTypes::InstallFactories<KZAudioManagerSettings, KZEngineSettings>();
    KZClassTypes::InstallFactories<KZFontAsset>();
    KZClassTypes::InstallFactories<KZGameCamera>();
    KZClassTypes::InstallFactories<KZEffectAsset, KZTextureAsset, KZTextureArrayAsset, KZCubeTextureAsset,
                                   KZVolumeTextureAsset>();
    KZClassTypes::InstallFactories<KZAmbientOcclusionSettings, KZBloomSettings, KZShadowsSettings,
                                   KZGraphicsSettings>();
    KZClassTypes::InstallFactories<KZVisualComponent, KZDrawableVisualComponent, KZSimpleVisualComponent,
                                   KZGrannyVisualComponent>();
    KZClassTypes::InstallFactories<KZPointLightObject, KZSpotLightObject, KZDirectionalLightObject>();
    KZClassTypes::InstallFactories<KZDebugPrimitiveDrawable>();
    KZClassTypes::InstallFactories<KZDrawableLineList>();
    KZClassTypes::InstallFactories<KZQuadDrawable, KZQuadMesh>();
    KZClassTypes::InstallFactories<KZPointLightDrawable, KZDirectionalLightDrawable, KZSpotLightDrawable,
                                   KZRenderPassVideoPlayers, KZDrawable, KZMeshBase, KZLightManager,
                                   KZPositionedDrawable, KZRenderPassSSAO>();
    InstallPassFactory<KZRenderPass, KZPass::SolidGeometry>();
    InstallPassFactory<KZRenderPassForwardShading, KZPass::SolidGeometry>();
    InstallPassFactory<KZRenderPassPostProcess, KZPass::PostProcessGBufferFog, nullptr, nullptr>();
    InstallPassFactory<KZRenderPassShadows, 1024u>();
}
