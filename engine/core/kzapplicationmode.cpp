#include "engine/core/kzapplicationmode.h"

#include "engine/core/kzgamemanager.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/debug/kzlog.h"

void KZApplicationMode::StartLoad() {
    if (!IsLoading()) {
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Info, "Starting to load the current mode...");
        mLoadStartTime = gpGameManager->GetGameTime();
    }
    KZAssetLoader::StartLoad();
}

void KZApplicationMode::OnLoadComplete() {
    KZLogPrintf(KZLogCategory::General, KZLogLevel::Info, "Mode loaded in %f seconds.",
                gpGameManager->GetGameTime() - mLoadStartTime);
}

void KZApplicationMode::Update(f32 /*deltaTime*/) {
    if (!gpGameManager->IsShuttingDown())
        gpJobQueue->AddJob(&AsyncUpdateJob<KZApplicationMode>, this, nullptr);
}

void KZApplicationMode::Activate() {
    mIsActive = true;
    if (IsLoaded())
        PrepareReload();
}

void KZApplicationMode::Deactivate() {
    mIsActive = false;
}

void KZApplicationMode::OnWindowClose() {
    gpGameManager->RequestQuit();
}
