#include "engine/core/app/kzengineclasses.h"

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
}
