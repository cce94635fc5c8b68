#pragma once

// Base class for everything that needs assets before it can work: managers, modes, game systems and game
// objects.
//     void MobSystem::StartLoad() {
//         AddRequiredAssetsByExtension(&mDescriptions, "mob");
//         KZAssetLoader::StartLoad();
//     }
// Request assets in the Update job or in the loader's own job. The results arrive in the Update job of a
// later frame, even for assets that are already loaded, and OnLoadComplete follows the last one. If a
// required asset fails to load, the program ends, but it goes on without one that a mod brings.

#include "engine/allocator/kzcontainers.h"
#include "engine/messages/kzmessagetarget.h"

class KZAsset;

enum class KZAssetLoadState : u32 { NotStarted, Loading, Loaded };

class KZAssetLoader : public KZMessageTarget {
public:
    ~KZAssetLoader() override;

    virtual bool IsLoaded() { return mLoadState == KZAssetLoadState::Loaded; }
    bool IsLoading() const { return mLoadState == KZAssetLoadState::Loading; }
    // A loader without required assets finishes at once.
    virtual void StartLoad();
    // Called when every required asset has finished. If it requests more assets, it is called again after
    // those.
    virtual void OnLoadComplete() {}
    // Called when one required asset has loaded or failed.
    virtual void OnAssetLoaded(KZAsset* /*asset*/, bool /*success*/) {}

    // Returns the asset with a reference, which the caller releases with KZAssetManager::ReleaseAsset.
    // Returns null if the name is not in the database and no class is given.
    KZAsset* AddRequiredAsset(const KZString& fileName, u16 priority = 0, const KZClassType* type = nullptr,
                              KZAllocationCategory category = KZAllocationCategory::Default,
                              bool useCompiledDirectory = true);
    // Works like AddRequiredAsset, but silently returns null for an empty name.
    KZAsset* AddRequiredAssetIfNamed(const KZString& fileName, u16 priority = 0,
                                     const KZClassType* type = nullptr,
                                     KZAllocationCategory category = KZAllocationCategory::Default,
                                     bool useCompiledDirectory = true);
    // Appends every asset with the extension whose name begins with the prefix. The caller gets a reference
    // to each.
    void AddRequiredAssetsByExtension(KZArray<KZAsset*>* assets, const KZString& extension, u16 priority = 0,
                                      KZAllocationCategory category = KZAllocationCategory::Default,
                                      bool useCompiledDirectory = true,
                                      const KZString& namePrefix = KZString());

    // Resets the state from Loaded to NotStarted, so that the next load calls the callbacks again.
    void PrepareReload();
    // Stops waiting for the required assets that are still pending.
    void StopWaiting();

    // The asset manager calls this when a requested asset has finished.
    void ReportLoadComplete(KZAsset* asset, bool success);

private:
    void AddPendingAsset(KZAsset* asset);
    void CheckLoadComplete();

    KZHashMap<KZAsset*, KZSafePtr<KZAsset>> mPendingAssets; // the loader holds a reference to each
    KZAssetLoadState mLoadState = KZAssetLoadState::NotStarted;

    KZ_CLASS(KZAssetLoader, KZMessageTarget)
};
