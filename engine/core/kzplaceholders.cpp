#include "engine/core/kzplaceholders.h"

KZDeviceManager* gpDeviceManager = nullptr;
KZInputLayerManager* gpInputLayerManager = nullptr;
KZControlMappingManager* gpControlMappingManager = nullptr;
KZUserManager* gpUserManager = nullptr;
KZInputTable* gpInputTable = nullptr;
KZInputBindingTable* gpInputBindingTable = nullptr;
KZUIManagerScaleform* gpUIManager = nullptr;
KZOnlineManager* gpOnlineManager = nullptr;
KZVideoPlayerDirectShow* gpVideoPlayer = nullptr;
KZParticleSystem* gpParticleSystem = nullptr;
