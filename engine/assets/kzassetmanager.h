#pragma once

// The asset manager owns every asset. Its database lists all assets by name and id. It finds their data in
// loose files or packs, loads them and their dependencies in the background, notifies the waiting loaders,
// and unloads assets that have no references.
//
// Every request gives the caller a reference, which it must release with ReleaseAsset. An asset without
// references is deleted in the next End Frame job, unless it is requested again before then.
//     KZSerializedDataAsset* asset = nullptr;
//     if (gpAssetManager->GetLoadedAsset("Towers/laser.tower", &asset, true))
//         mDescription = KZCheckedCast<TowerDescription>(asset->GetObject());
//
// A separate thread reads the files. Once per frame, a job advances every loading asset as far as it can.
// When an asset's pack and dependencies are ready, it is parsed in its own job. The next Update notifies the
// loaders.

#include "engine/assets/kzasset.h"
#include "engine/core/kzmanager.h"
#include "engine/utilities/kzcheckedcast.h"
#include "engine/utilities/kzcriticalsection.h"

#include <atomic>
#include <memory>

class KZBackgroundFileLoader;

constexpr u32 cNoRadId = 0xFFFFFFFF;

class KZAssetManager : public KZManager {
public:
    static constexpr u32 cMaxNumRADEntries = 16384;

    KZAssetManager();
    ~KZAssetManager() override;

    // These request assets. Names are case-sensitive and may use either path separator. If a loader is given,
    // it is notified in a later Update. An unknown name returns null, unless a class is given, in which case
    // the name is added to the database.
    KZAsset* RequestAsset(const KZFileName& fileName, KZAssetLoader* loader, u16 priority = 0,
                          const KZClassType* type = nullptr,
                          KZAllocationCategory category = KZAllocationCategory::Default,
                          bool useCompiledDirectory = true);
    KZAsset* RequestAssetById(u32 id, KZAssetLoader* loader, u16 priority = 0,
                              KZAllocationCategory category = KZAllocationCategory::Default,
                              bool useCompiledDirectory = true);
    void RequestAssetsByExtension(KZArray<KZAsset*>* assets, const KZString& extension, KZAssetLoader* loader,
                                  u16 priority, KZAllocationCategory category, bool useCompiledDirectory,
                                  const KZString& namePrefix);
    void ReleaseAsset(u32 id);

    // Gets the asset if it is already loaded, and gives the caller a reference to it.
    template <class T>
    bool GetLoadedAsset(const KZFileName& fileName, T** asset, bool reportErrors) {
        if (!KZ_ASSERT(asset, "Don't pass in a null pointer to GetLoadedAsset()!"))
            return false;
        KZAsset* loaded = GetLoadedAsset(fileName, reportErrors);
        *asset = loaded ? KZCheckedCast<T>(loaded) : nullptr;
        if (loaded && !*asset)
            ReleaseAsset(loaded->GetRadId());
        return *asset != nullptr;
    }

    // These query the database. Ids do not change while the program runs, and extensions are
    // case-insensitive.
    u32 GetNumRadEntries() const { return mNumRadEntries; }
    u32 FindAssetId(const KZFileName& fileName) const; // cNoRadId for an unknown name
    // Returns false for an asset that only a mod brings, which other players may not have.
    bool IsOfGame(const KZFileName& fileName) const { return FindAssetId(fileName) < mNumOwnRadEntries; }
    void FindAssetIdsByExtension(const KZString& extension, KZArray<u32>* ids,
                                 const KZString& namePrefix = KZString()) const;
    void GetAssetNamesByExtension(const KZString& extension, KZArray<KZString>* names,
                                  const KZString& namePrefix = KZString()) const;
    // Gets the names that match a pattern with the wildcards "*" and "?". An empty pattern matches all names.
    void GetAllAssetNames(const KZString& pattern, KZArray<KZString>* names) const;
    // Adds an asset, or replaces the dependencies of a known one, for the editing tool. Call it in the End
    // Frame job.
    void UpdateRadEntry(const KZFileName& fileName, u32 classHash, const KZArray<KZString>& subAssetNames,
                        const KZArray<u32>& subAssetClassHashes, bool inDocumentsFolder,
                        const KZArray<bool>* subAssetsInDocumentsFolder);

    // Mounts the packs in a folder. An empty name means the working directory.
    void MountPackFiles(const KZFileName& folder, bool recurse);

    // Identifies what decides a match in the game's own content, and all contents of the mod that brings the mission,
    // whoever has compiled them and when. Use it only in the Update job.
    KZString GetMatchVersion(const KZFileName& missionName) const;

    // Gets the file's time stamp from its pack. Returns false if no pack holds the file.
    bool GetPackedFileTime(const KZFileName& fileName, u64* time) const;

    // Reloads the asset's file once its current load has finished, and then posts AssetReloaded. Returns
    // false for an unknown name.
    bool RequestReload(const KZFileName& fileName);

    // Returns true if no asset is being read or parsed. Do not call it while AsyncUpdate is running.
    bool IsIdle() const;

    // The code that reads an asset's file calls this after SetStream.
    void OnAssetFileIOComplete(KZAsset* asset, bool success);
    // KZAsset calls this when its Load has finished.
    void FinishAssetLoad(KZAsset* asset, bool success);

    // Returns the path of the asset's loose file.
    KZFileName BuildFullPath(const KZAsset& asset) const;
    // The result ends with a separator, or is empty for the working directory.
    const KZFileName& GetCompiledAssetDirectory() const { return mCompiledAssetDirectory; }

    // The End Frame job calls these in this order.
    void StartPendingReloads();
    u32 UnloadUnusedAssets(bool fromEndFrame);

    // Logs how long each asset took, the slowest last.
    void ReportLoadTimes() const;

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void Reset() override;
    void Update(f32 deltaTime) override;
    void AsyncUpdate(f32 deltaTime) override;
    void Shutdown() override;

private:
    friend class KZAsset;

    struct RadEntry {
        KZFileName mFileName;
        const KZClassType* mClassType = nullptr;
        KZArray<u32> mDependencies; // must be loaded before this one is parsed
        bool mInDocumentsFolder = false;
        bool mHasCycle = false;                // its dependencies contain a cycle, so it can never load
        std::atomic<KZAsset*> mAsset{nullptr}; // null while no asset object exists
        KZArray<KZSafePtr<KZAssetLoader>> mWaitingLoaders;
        bool mIsActive = false; // the id is in mActiveIds
    };

    struct PackedFile {
        u32 mPackId = cNoRadId;
        u32 mOffset = 0;
        u32 mPackedSize = 0;
        u32 mUnpackedSize = 0;
        u64 mFileTime = 0;
    };

    // These are defined in kzassetdatabase.cpp.
    bool ReadRad();
    u32 AddRadEntry(const KZFileName& fileName, const KZClassType* type, KZArray<u32> dependencies = {},
                    bool inDocumentsFolder = false);
    void MarkDependencyCycles();
    bool DependsOn(u32 id, u32 other) const;
    RadEntry* GetRADEntry(u32 id) const;
    KZArray<u32> GetDependencies(u32 id) const;
    void SetDependencies(u32 id, KZArray<u32> dependencies);

    // These are defined in kzpackfiles.cpp.
    bool ReadPackFileMap(const KZFileName& mapName);
    bool ReadPackedRadEntry(KZStream* stream, const KZFileName& fileName);
    void AddPackedFile(const KZFileName& name, const PackedFile& file);
    bool FindPackedFile(const KZFileName& fileName, PackedFile* file) const;
    bool IsNewerThanPackedFile(const KZAsset& asset, u64 packedTime) const;
    bool ShouldUsePack(const KZAsset& asset, u64 packedTime) const;
    bool AdmitPack(KZPackFileAsset* pack);
    void DismissPack(const KZPackFileAsset& pack);
    bool WaitForPack(KZAsset* asset);
    void ReleasePack(KZAsset* asset);

    // These are defined in kzassetpipeline.cpp.
    KZAsset* GetLoadedAsset(const KZFileName& fileName, bool reportErrors);
    void RequestDependencies(const KZAsset& asset);
    void OnUnreferenced(u32 id);
    void BeginAssetLoad(KZAsset* asset);
    static void AssetLoadJob(void* asset, void*);
    void Activate(u32 id);
    bool Advance(u32 id);
    KZAssetState GetStateOfDependencies(u32 id) const;

    // Guards the database, the creation of asset objects, the waiting loaders, the pack directory and the
    // lists of ids. It is held only briefly, and only the object manager's locks are taken while it is held.
    mutable KZCriticalSection mLock{"KZAssetManager"};

    std::unique_ptr<RadEntry[]> mRadEntries;
    std::atomic<u32> mNumRadEntries{0}; // entries below this count never move or change name
    u32 mNumOwnRadEntries = 0;          // those of the game itself, which come first
    KZHashMap<KZString, u32> mRadIdsByName;
    KZHashMap<KZString, KZArray<u32>> mRadIdsByExtension; // the keys are in lower case

    KZHashMap<KZString, PackedFile> mPackedFiles;
    KZHashMap<KZString, u32> mPackSizes;
    KZString mOwnVersion;                       // See GetMatchVersion.
    KZHashMap<KZString, KZString> mModVersions; // by the name of the mod's map
    std::atomic<u64> mPackFileMemory{0};
    std::atomic<u32> mNumPackFilesLoaded{0};

    KZArray<u32> mActiveIds;       // assets that are loading or have loaders to notify
    KZArray<u32> mCompletedRadIds; // the next Update notifies their loaders
    KZArray<u32> mReloadRequests;
    KZArray<u32> mPendingReloads;  // read again and waiting to be parsed in the next End Frame
    KZArray<u32> mUnreferencedIds; // the next End Frame checks whether to unload them

    KZFileName mCompiledAssetDirectory;
    std::unique_ptr<KZBackgroundFileLoader> mFileLoader;

    KZ_CLASS(KZAssetManager, KZManager)
};

extern KZAssetManager* gpAssetManager;
