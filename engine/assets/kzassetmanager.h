#pragma once

// The owner of every asset. It knows all assets by name and number (the database), finds their bytes in loose
// files or packs, loads them in the background with what they depend on, tells the loaders that wait, and
// unloads what nobody references.
//
// Every request gives the caller a reference, to be given back with ReleaseAsset. An asset whose last
// reference is gone dies in the next End Frame job; until then it can be had again.
//     KZSerializedDataAsset* asset = nullptr;
//     if (gpAssetManager->GetLoadedAsset("Towers/laser.tower", &asset, true))
//         mDescription = KZCheckedCast<TowerDescription>(asset->GetObject());
//
// Files are read on a thread of their own. Once a frame a job moves every asset on as far as it can go: it
// waits for packs and dependencies and queues the parsing, each asset as a job. The next Update tells the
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

    // Requests. Names may be written with either separator; their case counts. The loader, when given, is
    // told of the result in a later Update. Null for an unknown name, unless a class is given: then the name
    // joins the database.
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

    // The asset, with a reference for the caller, when it is loaded.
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

    // The database. Ids stay the same for the run; extensions are compared without regard to case.
    u32 GetNumRadEntries() const { return mNumRadEntries; }
    u32 FindAssetId(const KZFileName& fileName) const; // cNoRadId for an unknown name
    void FindAssetIdsByExtension(const KZString& extension, KZArray<u32>* ids,
                                 const KZString& namePrefix = KZString()) const;
    void GetAssetNamesByExtension(const KZString& extension, KZArray<KZString>* names,
                                  const KZString& namePrefix = KZString()) const;
    // Names that match the pattern of "*" and "?", all of them for an empty one.
    void GetAllAssetNames(const KZString& pattern, KZArray<KZString>* names) const;
    // From the editing tool: a new asset, or new dependencies of a known one. In the End Frame job.
    void UpdateRadEntry(const KZFileName& fileName, u32 classHash, const KZArray<KZString>& subAssetNames,
                        const KZArray<u32>& subAssetClassHashes, bool inDocumentsFolder,
                        const KZArray<bool>* subAssetsInDocumentsFolder);

    // Makes the packs of a folder known, those of the working folder for an empty name.
    void MountPackFiles(const KZFileName& folder, bool recurse);

    // The time stamp that a pack has for the file. Returns false when no pack holds it.
    bool GetPackedFileTime(const KZFileName& fileName, u64* time) const;

    // Loads the asset's file again once it is loaded; subscribers hear AssetReloaded. False for an unknown
    // name.
    bool RequestReload(const KZFileName& fileName);

    // Whether no asset is being read or parsed. Not beside AsyncUpdate.
    bool IsIdle() const;

    // For whoever reads an asset's bytes, after SetStream.
    void OnAssetFileIOComplete(KZAsset* asset, bool success);
    // For KZAsset: its Load is over.
    void FinishAssetLoad(KZAsset* asset, bool success);

    // The path under which an asset's loose file is read.
    KZFileName BuildFullPath(const KZAsset& asset) const;
    // With a separator at its end; empty for the working folder.
    const KZFileName& GetCompiledAssetDirectory() const { return mCompiledAssetDirectory; }

    // Steps of the End Frame job, in this order.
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
        bool mHasCycle = false;                // among its dependencies, so it can never load
        std::atomic<KZAsset*> mAsset{nullptr}; // while one exists
        KZArray<KZSafePtr<KZAssetLoader>> mWaitingLoaders;
        bool mIsActive = false; // in mActiveIds
    };

    struct PackedFile {
        u32 mPackId = cNoRadId;
        u32 mOffset = 0;
        u32 mPackedSize = 0;
        u32 mUnpackedSize = 0;
        u64 mFileTime = 0;
    };

    // kzassetdatabase.cpp
    bool ReadRad();
    u32 AddRadEntry(const KZFileName& fileName, const KZClassType* type, KZArray<u32> dependencies = {},
                    bool inDocumentsFolder = false);
    void MarkDependencyCycles();
    bool DependsOn(u32 id, u32 other) const;
    RadEntry* GetRADEntry(u32 id) const;
    KZArray<u32> GetDependencies(u32 id) const;
    void SetDependencies(u32 id, KZArray<u32> dependencies);

    // kzpackfiles.cpp
    bool ReadPackFileMap(const KZFileName& mapName);
    bool ReadPackedRadEntry(KZStream* stream, const KZFileName& fileName);
    bool FindPackedFile(const KZFileName& fileName, PackedFile* file) const;
    bool IsNewerThanPackedFile(const KZAsset& asset, u64 packedTime) const;
    bool ShouldUsePack(const KZAsset& asset, u64 packedTime) const;
    bool AdmitPack(KZPackFileAsset* pack);
    void DismissPack(const KZPackFileAsset& pack);
    bool WaitForPack(KZAsset* asset);
    void ReleasePack(KZAsset* asset);

    // kzassetpipeline.cpp
    KZAsset* GetLoadedAsset(const KZFileName& fileName, bool reportErrors);
    void RequestDependencies(const KZAsset& asset);
    void OnUnreferenced(u32 id);
    void BeginAssetLoad(KZAsset* asset);
    static void AssetLoadJob(void* asset, void*);
    void Activate(u32 id);
    bool Advance(u32 id);
    KZAssetState GetStateOfDependencies(u32 id) const;

    // Guards the database, the making of asset objects, waiting loaders, the pack directory and the lists of
    // ids. Held for short steps only; of other locks, only those of the object manager are taken inside.
    mutable KZCriticalSection mLock{"KZAssetManager"};

    std::unique_ptr<RadEntry[]> mRadEntries;
    std::atomic<u32> mNumRadEntries{0}; // entries below it never move and keep their names
    KZHashMap<KZString, u32> mRadIdsByName;
    KZHashMap<KZString, KZArray<u32>> mRadIdsByExtension; // in lower case

    KZHashMap<KZString, PackedFile> mPackedFiles;
    KZHashMap<KZString, u32> mPackSizes;
    std::atomic<u64> mPackFileMemory{0};
    std::atomic<u32> mNumPackFilesLoaded{0};

    KZArray<u32> mActiveIds;       // assets on their way, and those with loaders to be told
    KZArray<u32> mCompletedRadIds; // whose loaders the next Update tells
    KZArray<u32> mReloadRequests;
    KZArray<u32> mPendingReloads;  // read again, to be parsed in the next End Frame
    KZArray<u32> mUnreferencedIds; // for the next End Frame to look at

    KZFileName mCompiledAssetDirectory;
    std::unique_ptr<KZBackgroundFileLoader> mFileLoader;

    KZ_CLASS(KZAssetManager, KZManager)
};

extern KZAssetManager* gpAssetManager;
