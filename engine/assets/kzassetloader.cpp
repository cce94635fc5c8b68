#include "engine/assets/kzassetloader.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/utilities/debug/kzlog.h"

KZAssetLoader::~KZAssetLoader() {
    StopWaiting();
}

void KZAssetLoader::StopWaiting() {
    for (const auto& [key, asset] : std::exchange(mPendingAssets, {})) {
        if (asset)
            asset->Release();
    }
}

KZAsset* KZAssetLoader::AddRequiredAsset(const KZString& fileName, u16 priority, const KZClassType* type,
                                         KZAllocationCategory category, bool useCompiledDirectory) {
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose,
                "Adding required asset ( %s ) to %s ( Priority: %d )", fileName.GetUtf8Ptr(),
                GetName().GetUtf8Ptr(), priority);
    KZ_ASSERT(!fileName.IsEmpty(), "Bad asset file name.  Has length 0.");
    KZAsset* asset =
        gpAssetManager->RequestAsset(fileName, this, priority, type, category, useCompiledDirectory);
    if (!KZ_ASSERT(asset, "Failed to find a required asset: %s", fileName.GetUtf8Ptr()))
        return nullptr;
    AddPendingAsset(asset);
    StartLoad();
    return asset;
}

KZAsset* KZAssetLoader::AddRequiredAssetIfNamed(const KZString& fileName, u16 priority,
                                                const KZClassType* type, KZAllocationCategory category,
                                                bool useCompiledDirectory) {
    return fileName.IsEmpty() ? nullptr
                              : AddRequiredAsset(fileName, priority, type, category, useCompiledDirectory);
}

void KZAssetLoader::AddRequiredAssetsByExtension(KZArray<KZAsset*>* assets, const KZString& extension,
                                                 u16 priority, KZAllocationCategory category,
                                                 bool useCompiledDirectory, const KZString& namePrefix) {
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose,
                "Adding all required assets with file extension \"%s\" to %s ( Priority: %d )",
                extension.GetUtf8Ptr(), GetName().GetUtf8Ptr(), priority);
    KZ_ASSERT(!extension.IsEmpty(), "Bad file extension. Has length 0.");
    if (!KZ_ASSERT(assets, "You must pass in a valid pointer to an asset array!"))
        return;
    gpAssetManager->RequestAssetsByExtension(assets, extension, this, priority, category,
                                             useCompiledDirectory, namePrefix);
    if (assets->empty()) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Warning,
                    "We didn't find any assets with the given file extension \"%s\" for %s!",
                    extension.GetUtf8Ptr(), GetName().GetUtf8Ptr());
        return;
    }
    for (KZAsset* asset : *assets)
        AddPendingAsset(asset);
    StartLoad();
}

void KZAssetLoader::StartLoad() {
    if (mLoadState == KZAssetLoadState::Loading)
        return;
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "Starting to load the object %s ( %d )",
                GetName().GetUtf8Ptr(), GetHandle());
    mLoadState = KZAssetLoadState::Loading;
    CheckLoadComplete();
}

void KZAssetLoader::PrepareReload() {
    if (KZ_ASSERT(mLoadState == KZAssetLoadState::Loaded,
                  "You can't reload if you haven't been fully loaded yet!"))
        mLoadState = KZAssetLoadState::NotStarted;
}

void KZAssetLoader::ReportLoadComplete(KZAsset* asset, bool success) {
    const char* assetName = asset ? asset->GetFileName().GetUtf8Ptr() : "NULL";
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "Asset load completed for %s ( %s - %s )",
                GetName().GetUtf8Ptr(), assetName, success ? "succeeded" : "FAILED");
    OnAssetLoaded(asset, success);

    if (mPendingAssets.erase(asset) == 0)
        return;
    asset->Release();
    CheckLoadComplete();
}

void KZAssetLoader::AddPendingAsset(KZAsset* asset) {
    if (mPendingAssets.try_emplace(asset, asset).second)
        asset->AddRef();
}

void KZAssetLoader::CheckLoadComplete() {
    if (mLoadState != KZAssetLoadState::Loading || !mPendingAssets.empty())
        return;
    mLoadState = KZAssetLoadState::Loaded;
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "%s has finished loading",
                GetName().GetUtf8Ptr());
    OnLoadComplete();
    if (mPendingAssets.empty())
        return;
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Verbose, "%s asked for %d more required assets",
                GetName().GetUtf8Ptr(), static_cast<u32>(mPendingAssets.size()));
    StartLoad();
}
