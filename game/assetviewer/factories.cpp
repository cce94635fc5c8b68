/*
 * Gives KZClassTypes the factories of the viewer's settings record, its two components and its
 * mode.
 */
#include "engine/fileio/kzclasstypes.h"
#include "game/assetviewer/assetmodesettings.h"
#include "game/assetviewer/assetviewcameracomponent.h"
#include "game/assetviewer/assetviewmode.h"
#include "game/assetviewer/orbitcomponent.h"

void InstallAssetViewerFactories() {
    KZClassTypes::InstallFactories<AssetModeSettings, AssetViewCameraComponent, OrbitComponent>();
    KZClassTypes::InstallFactories<AssetViewMode>();
}
