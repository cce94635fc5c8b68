#include "engine/core/devtools/kzcollisionmanager.h"

KZCollisionManager* gpCollisionManager = nullptr;

u32 KZCollisionManager::Initialize(const KZManagerInitParams* params) {
    const u32 typeHash = KZManager::Initialize(params);
    StartLoad();
    return typeHash;
}
