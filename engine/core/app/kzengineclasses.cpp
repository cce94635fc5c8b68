#include "engine/core/app/kzengineclasses.h"

#include "engine/browser/kzbrowsersystem.h"
#include "engine/core/devtools/kzcheatmanager.h"
#include "engine/core/devtools/kzcollisionmanager.h"
#include "engine/core/devtools/kzdebugchannel.h"
#include "engine/core/devtools/kzdebugmenu.h"
#include "engine/core/devtools/kzmemoryprofiler.h"
#include "engine/fileio/kzclasstypes.h"

// Each folder lists its own classes in its kzfactories.cpp.
void InstallFileIOFactories();
void InstallUtilityFactories();
void InstallMessageFactories();
void InstallAssetFactories();
void InstallCoreFactories();
void InstallAudioFactories();
void InstallDeviceIOFactories();
void InstallGraphicsFactories();
void InstallModelFactories();
void InstallParticleFactories();
void InstallNetworkingFactories();
void InstallOnlineFactories();
void InstallTerrainFactories();
void InstallUIFactories();

void InstallEngineFactories() {
    InstallFileIOFactories();
    InstallUtilityFactories();
    InstallMessageFactories();
    InstallAssetFactories();
    InstallCoreFactories();
    InstallAudioFactories();
    InstallDeviceIOFactories();
    InstallGraphicsFactories();
    InstallModelFactories();
    InstallParticleFactories();
    InstallNetworkingFactories();
    InstallOnlineFactories();
    InstallTerrainFactories();
    InstallUIFactories();
    // The classes of the layers that have no list of their own.
    KZClassTypes::InstallFactories<KZDevelopmentHUD, KZMemoryProfiler, KZBrowserSystem, KZCheatManager,
                                   KZDebugChannel, KZCollisionManager, KZDebugMenu>();
}
