#include "engine/fileio/kzclasstypes.h"
#include "game/assetviewer/assetmodesettings.h"

void InstallAssetViewerFactories() {
    KZClassTypes::InstallFactories<AssetModeSettings>();
}
