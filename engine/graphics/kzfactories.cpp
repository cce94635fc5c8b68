#include "engine/fileio/kzclasstypes.h"
#include "engine/graphics/kzenginesettings.h"
#include "engine/graphics/kzfontasset.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "engine/graphics/kzgraphicssettings.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/graphics/primitives/kzdrawablelinelist.h"
#include "engine/graphics/primitives/kzquaddrawable.h"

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
}
