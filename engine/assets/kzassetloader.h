#pragma once

// The base of everything that needs assets before it can work: managers, modes, game systems, game objects.
//     void MobSystem::StartLoad() {
//         AddRequiredAssetsByExtension(&mDescriptions, "mob");
//         KZAssetLoader::StartLoad();
//     }
// Ask in the Update job or in a job of the loader's own. The answers, and OnLoadComplete when all have come,
// arrive in the Update job of a later frame, also for assets that are there already. A required asset that
// fails ends the program.

#include "engine/allocator/kzcontainers.h"
#include "engine/messages/kzmessagetarget.h"

class KZAsset;

enum class KZAssetLoadState : u32 { NotStarted, Loading, Loaded };

class KZAssetLoader : public KZMessageTarget {
public:
    ~KZAssetLoader() override;

    virtual bool IsLoaded() { return mLoadState == KZAssetLoadState::Loaded; }
    bool IsLoading() const { return mLoadState == KZAssetLoadState::Loading; }
    // Without a required asset the loader is loaded at once.
    virtual void StartLoad();
    // Every required asset has finished. More may be asked for here; it runs again when those have.
    virtual void OnLoadComplete() {}
    // One required asset has finished, well or not.
    virtual void OnAssetLoaded(KZAsset* /*asset*/, bool /*success*/) {}

    // The asset comes with a reference that the caller gives back through KZAssetManager::ReleaseAsset. Null
    // for a name that the database does not know, unless a class is given for it.
    KZAsset* AddRequiredAsset(const KZString& fileName, u16 priority = 0, const KZClassType* type = nullptr,
                              KZAllocationCategory category = KZAllocationCategory::Default,
                              bool useCompiledDirectory = true);
    // The same, but an empty name is no mistake.
    KZAsset* AddRequiredAssetIfNamed(const KZString& fileName, u16 priority = 0,
                                     const KZClassType* type = nullptr,
                                     KZAllocationCategory category = KZAllocationCategory::Default,
                                     bool useCompiledDirectory = true);
    // Appends every asset of the extension whose name begins with the prefix, each with a reference for the
    // caller.
    void AddRequiredAssetsByExtension(KZArray<KZAsset*>* assets, const KZString& extension, u16 priority = 0,
                                      KZAllocationCategory category = KZAllocationCategory::Default,
                                      bool useCompiledDirectory = true,
                                      const KZString& namePrefix = KZString());

    // Loaded becomes NotStarted, so that the next load runs its hooks again.
    void PrepareReload();
    // Gives up the required assets that have not come yet.
    void StopWaiting();

    // The asset manager's answer.
    void ReportLoadComplete(KZAsset* asset, bool success);

private:
    void AddPendingAsset(KZAsset* asset);
    void CheckLoadComplete();

    KZHashMap<KZAsset*, KZSafePtr<KZAsset>> mPendingAssets; // each with a reference
    KZAssetLoadState mLoadState = KZAssetLoadState::NotStarted;

    KZ_CLASS(KZAssetLoader, KZMessageTarget)
};
