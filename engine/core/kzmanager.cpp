#include "engine/core/kzmanager.h"

#include "engine/core/kzobjectmanager.h"

u32 KZManager::Initialize(const KZManagerInitParams* /*params*/) {
    mStateWord = GetTypeHash();
    return mStateWord;
}

void KZManager::Shutdown() {
    if (gpObjectManager && GetHandle() != cNoHandle)
        gpObjectManager->UnregisterMessageTarget(this, false);
    mIsShutDown = true;
}
