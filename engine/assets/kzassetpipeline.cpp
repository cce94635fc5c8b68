// The loading pipeline of KZAssetManager. An asset is requested, read, parsed, reported to its loaders and
// finally unloaded.

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzbackgroundfileloader.h"
#include "engine/assets/kzpackfileasset.h"
#include "engine/assets/kzremoteassetsource.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kzpost.h"
#include "engine/threads/kzframejob.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <algorithm>

namespace {

constexpr f64 cSecondsPerPass = 0.05;

bool HasFinished(const KZAsset& asset) {
    const KZAssetState state = asset.GetState();
    return state == KZAssetState::Loaded || state == KZAssetState::Failed;
}

} // namespace

KZAsset* KZAssetManager::RequestAsset(const KZFileName& fileName, KZAssetLoader* loader, u16 priority,
                                      const KZClassType* type, KZAllocationCategory category,
                                      bool useCompiledDirectory) {
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "Requesting Asset: %s (priority: %d)",
                fileName.GetUtf8Ptr(), priority);
    if (fileName.IsEmpty())
        return nullptr;
    u32 id = FindAssetId(fileName);
    if (id == cNoRadId && type) {
        AddRadEntry(fileName, type);
        id = FindAssetId(fileName); // another thread may have added it first
    }
    if (!KZ_ASSERT(id != cNoRadId, "Failed to find a requested asset (%s)", fileName.GetUtf8Ptr()))
        return nullptr;
    return RequestAssetById(id, loader, priority, category, useCompiledDirectory);
}

KZAsset* KZAssetManager::RequestAssetById(u32 id, KZAssetLoader* loader, u16 priority,
                                          KZAllocationCategory category, bool useCompiledDirectory) {
    RadEntry* entry = GetRADEntry(id);
    if (!entry)
        return nullptr;
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose,
                "Requesting Asset by Id: %d (%s - priority: %d)", id, entry->mFileName.GetUtf8Ptr(),
                priority);

    bool isNew = false;
    KZAsset* asset = entry->mAsset;
    if (!asset || loader) {
        KZScopedLock lock(mLock);
        asset = entry->mAsset;
        isNew = !asset;
        if (isNew) {
            asset = KZCheckedCast<KZAsset>(gpObjectManager->CreateObject(entry->mClassType));
            if (!asset)
                return nullptr;
            asset->mFileName = entry->mFileName;
            asset->mRadId = id;
            asset->mMemoryCategory = category;
            asset->mInDocumentsFolder = entry->mInDocumentsFolder;
            asset->mUseCompiledDirectory = useCompiledDirectory;
            // Take the first reference before publishing the asset, so that this call is the one that
            // requests the dependencies before the load begins.
            asset->mRefCount = 1;
            entry->mAsset = asset;
        }
        if (loader)
            entry->mWaitingLoaders.push_back(loader);
        Activate(id);
    }
    u16 known = asset->mPriority;
    while (known < priority && !asset->mPriority.compare_exchange_weak(known, priority)) {
    }
    if (isNew) {
        RequestDependencies(*asset);
        BeginAssetLoad(asset);
    } else {
        asset->AddRef();
    }
    return asset;
}

void KZAssetManager::RequestDependencies(const KZAsset& asset) {
    for (const u32 id : GetDependencies(asset.mRadId))
        RequestAssetById(id, nullptr, asset.mPriority, asset.mMemoryCategory, asset.mUseCompiledDirectory);
}

void KZAssetManager::ReleaseAsset(u32 id) {
    const RadEntry* entry = GetRADEntry(id);
    if (!entry)
        return;
    if (KZAsset* asset = entry->mAsset)
        asset->Release();
}

// The asset is kept until the end of the frame, in case it is requested again.
void KZAssetManager::OnUnreferenced(u32 id) {
    {
        KZScopedLock lock(mLock);
        mUnreferencedIds.push_back(id);
    }
    for (const u32 dependency : GetDependencies(id))
        ReleaseAsset(dependency);
}

KZAsset* KZAssetManager::GetLoadedAsset(const KZFileName& fileName, bool reportErrors) {
    if (fileName.IsEmpty()) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose,
                    "GetLoadedAsset called with an empty file name.");
        return nullptr;
    }
    const u32 id = FindAssetId(fileName);
    if (id == cNoRadId) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Info, "Failed to find a loaded asset: %s",
                    fileName.GetUtf8Ptr());
        return nullptr;
    }
    KZAsset* asset = mRadEntries[id].mAsset;
    if (asset && asset->HasData()) {
        asset->AddRef();
        return asset;
    }
    if (reportErrors) {
        if (asset)
            KZ_FAIL("The requested asset has not loaded yet (%s)!", fileName.GetUtf8Ptr());
        else
            KZ_FAIL("NULL asset for (%s)!", fileName.GetUtf8Ptr());
    }
    return nullptr;
}

void KZAssetManager::BeginAssetLoad(KZAsset* asset) {
    const char* name = asset->GetFileName().GetUtf8Ptr();
    if (mRadEntries[asset->mRadId].mHasCycle) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "Failed to load an asset (its dependencies form a cycle): %s", name);
        asset->SetState(KZAssetState::Failed);
        return;
    }
    auto* pack = dynamic_cast<KZPackFileAsset*>(asset);
    if (pack && !AdmitPack(pack)) {
        asset->SetState(KZAssetState::WaitingForPackMemory);
        return;
    }
    if (!pack && gpCommandLineArgs->IsSpecified(KZOption::LogAssetLoads))
        KZLogPrintf(KZLogCategory::PackFiles, KZLogLevel::Info, "|%s|", name);
    if (!pack && WaitForPack(asset))
        return;

    asset->SetState(KZAssetState::FileIO);
    if (!pack && gpCommandLineArgs->IsSpecified(KZOption::AssetsFromAmp)) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "Requesting asset (%s) from VEZ", name);
        gpRemoteAssetSource->RequestAsset(asset);
        return;
    }
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose,
                "Requesting asset (%s) from the file system", name);
    mFileLoader->QueueRead(asset, BuildFullPath(*asset), asset->mMemoryCategory);
}

void KZAssetManager::OnAssetFileIOComplete(KZAsset* asset, bool success) {
    if (!KZ_ASSERT(asset, "The asset can not be null!"))
        return;
    KZ_ASSERT(asset->GetState() == KZAssetState::FileIO,
              "Invalid asset state, we shouldn't be doing file IO if it isn't in that state ( %d )!",
              static_cast<u32>(asset->GetState()));
    if (success) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "File IO Complete for an asset: %s",
                    asset->GetFileName().GetUtf8Ptr());
    } else {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "Failed to load an asset (file IO failure): %s", asset->GetFileName().GetUtf8Ptr());
    }
    asset->SetState(success ? KZAssetState::FileIOComplete : KZAssetState::Failed);
}

void KZAssetManager::Update(f32) {
    KZArray<u32> completed;
    completed.swap(mCompletedRadIds);
    for (const u32 id : completed) {
        RadEntry& entry = mRadEntries[id];
        KZAsset* asset = entry.mAsset;
        // The finished asset may have been deleted and requested again since. In that case its loaders are
        // notified later.
        if (!asset || !HasFinished(*asset))
            continue;
        KZArray<KZSafePtr<KZAssetLoader>> loaders;
        {
            KZScopedLock lock(mLock);
            loaders.swap(entry.mWaitingLoaders);
        }
        const bool success = asset->GetState() != KZAssetState::Failed;
        if (!success && std::ranges::any_of(loaders, [](const auto& loader) { return loader != nullptr; })) {
            PackedFile file;
            const char* name = asset->GetFileName().GetUtf8Ptr();
            const KZFileName pack =
                FindPackedFile(name, &file) ? mRadEntries[file.mPackId].mFileName : KZFileName();
            if (KZPackFileAsset::IsOfMod(pack)) {
                KZLogPrintf(
                    KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "The game goes on without %s, which the pack %s brings in a form that it cannot read.",
                    name, pack.GetUtf8Ptr());
            } else {
                KZ_FAIL("We failed to load a required asset ( %s )!", name);
                gpGameManager->SetFatalError(KZFatalError::DamagedGameData);
            }
        }
        for (auto loader = loaders.rbegin(); loader != loaders.rend(); ++loader) { // the latest request first
            if (*loader)
                (*loader)->ReportLoadComplete(asset, success);
        }
    }
    if (!gpGameManager->IsShuttingDown())
        gpJobQueue->AddJob(&AsyncUpdateJob<KZAssetManager>, this, nullptr);
}

// Advances every loading asset as far as possible, in order of id. Assets that do not fit into the time
// budget wait for the next frame.
void KZAssetManager::AsyncUpdate(f32) {
    const KZTimer timer;
    KZArray<u32> ids;
    {
        KZScopedLock lock(mLock);
        ids.swap(mActiveIds);
    }
    std::sort(ids.begin(), ids.end());
    std::erase_if(ids, [&](u32 id) { return timer.GetSeconds() < cSecondsPerPass && Advance(id); });
    KZScopedLock lock(mLock);
    mActiveIds.insert(mActiveIds.end(), ids.begin(), ids.end());
}

bool KZAssetManager::IsIdle() const {
    KZScopedLock lock(mLock);
    return mActiveIds.empty();
}

void KZAssetManager::AssetLoadJob(void* asset, void*) {
    KZCheckPointerValue(static_cast<KZAsset*>(asset))->LoadNow();
}

// The caller must hold the lock.
void KZAssetManager::Activate(u32 id) {
    if (!std::exchange(mRadEntries[id].mIsActive, true))
        mActiveIds.push_back(id);
}

// Returns true if the asset needs no more work until it is requested again.
bool KZAssetManager::Advance(u32 id) {
    RadEntry& entry = mRadEntries[id];
    KZAsset* asset = entry.mAsset;
    if (asset) {
        const char* name = asset->GetFileName().GetUtf8Ptr();
        if (asset->GetState() == KZAssetState::WaitingForPackMemory)
            BeginAssetLoad(asset);
        if (asset->GetState() == KZAssetState::WaitingForPackFile) {
            if (asset->mPackFile->IsLoaded())
                asset->SetState(KZAssetState::FileIOComplete);
            else if (asset->mPackFile->GetState() == KZAssetState::Failed)
                asset->SetState(KZAssetState::Failed);
        }
        if (asset->GetState() == KZAssetState::FileIOComplete) {
            const KZAssetState dependencies = GetStateOfDependencies(id);
            if (dependencies == KZAssetState::Failed) {
                KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                            "Failed to load an asset (a dependency failed to load): %s", name);
                asset->SetState(KZAssetState::Failed);
            } else if (dependencies == KZAssetState::Loaded) {
                KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "Parsing asset: %s", name);
                asset->SetState(KZAssetState::Parsing);
                if (asset->IsReloading()) {
                    KZScopedLock lock(mLock);
                    mPendingReloads.push_back(id);
                } else {
                    gpJobQueue->AddJob(&AssetLoadJob, asset, nullptr);
                }
            }
        }
        if (!HasFinished(*asset))
            return false;
        ReleasePack(asset);
    }
    KZScopedLock lock(mLock);
    if (entry.mAsset != asset) // another job has requested it again in the meantime
        return false;
    entry.mIsActive = false;
    if (asset && !entry.mWaitingLoaders.empty())
        mCompletedRadIds.push_back(id);
    return true;
}

// Returns Loaded or Failed, or some other state while the dependencies are still loading.
KZAssetState KZAssetManager::GetStateOfDependencies(u32 id) const {
    for (const u32 dependency : GetDependencies(id)) {
        const RadEntry* entry = GetRADEntry(dependency);
        const KZAsset* asset = entry ? entry->mAsset.load() : nullptr;
        if (!asset) // it could not be created
            return KZAssetState::Failed;
        if (!asset->IsLoaded())
            return asset->GetState();
    }
    return KZAssetState::Loaded;
}

void KZAssetManager::FinishAssetLoad(KZAsset* asset, bool success) {
    if (!KZ_ASSERT(asset, "The asset pointer can not be null!"))
        return;
    KZ_ASSERT(asset->GetState() == KZAssetState::Parsing,
              "Invalid asset state, we shouldn't be complete unless we were in the parsing state ( %d )!",
              static_cast<u32>(asset->GetState()));
    const KZFileName& name = asset->GetFileName();
    if (asset->IsReloading()) {
        KZPostDelayed<MessageType::AssetReloaded>(cNextUpdate, GetHandle(), cSubscribers, KZString(name),
                                                  asset->GetRadId());
    }
    asset->SetState(success ? KZAssetState::Loaded : KZAssetState::Failed);
    if (success) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose,
                    "Finished loading asset: %s (%.4f => Dependencies: %.4f, Parsing: %.4f)",
                    name.GetUtf8Ptr(), asset->GetTotalLoadTime(),
                    asset->GetStateTime(KZAssetState::FileIOComplete),
                    asset->GetStateTime(KZAssetState::Parsing));
    } else {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "Failed to load an asset (load failure): %s", name.GetUtf8Ptr());
    }
}

bool KZAssetManager::RequestReload(const KZFileName& fileName) {
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "Requesting reload of Asset: %s",
                fileName.GetUtf8Ptr());
    const u32 id = FindAssetId(fileName);
    if (id == cNoRadId) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "Unable to find the requested asset for reloading: %s", fileName.GetUtf8Ptr());
        return false;
    }
    KZScopedLock lock(mLock);
    if (std::find(mReloadRequests.begin(), mReloadRequests.end(), id) == mReloadRequests.end())
        mReloadRequests.push_back(id);
    return true;
}

// A reload reads its file in the background like any load. It is parsed here because it changes an object
// that other jobs use.
void KZAssetManager::StartPendingReloads() {
    KZArray<u32> parses;
    KZArray<u32> requests;
    {
        KZScopedLock lock(mLock);
        parses.swap(mPendingReloads);
        requests.swap(mReloadRequests);
    }
    for (const u32 id : parses)
        mRadEntries[id].mAsset.load()->LoadNow();

    for (const u32 id : requests) {
        KZAsset* asset = mRadEntries[id].mAsset;
        if (!asset)
            continue;
        const bool isReady = HasFinished(*asset);
        {
            KZScopedLock lock(mLock);
            if (isReady)
                Activate(id);
            else
                mReloadRequests.push_back(id);
        }
        if (isReady) {
            ReleasePack(asset); // the first load may have ended only in this frame
            asset->mReloading = true;
            asset->mLoadSucceeded = true;
            BeginAssetLoad(asset);
        }
    }
}

u32 KZAssetManager::UnloadUnusedAssets(bool fromEndFrame) {
    KZ_ASSERT(!fromEndFrame || gFrameJob == KZFrameJob::EndFrame,
              "We should only be unloading unused assets in the end frame job!");
    KZArray<u32> ids;
    {
        KZScopedLock lock(mLock);
        ids.swap(mUnreferencedIds);
    }
    std::sort(ids.begin(), ids.end());
    u32 numUnloaded = 0;
    for (const u32 id : ids) {
        RadEntry& entry = mRadEntries[id];
        KZAsset* asset = entry.mAsset;
        if (!asset || asset->GetRefCount() > 0)
            continue;
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "Releasing asset: %s",
                    asset->GetFileName().GetUtf8Ptr());
        ReleasePack(asset);
        if (auto* pack = dynamic_cast<KZPackFileAsset*>(asset))
            DismissPack(*pack);
        entry.mAsset = nullptr;
        gpObjectManager->AddToDeleteList(asset);
        ++numUnloaded;
    }
    return numUnloaded;
}
