#pragma once

// Base class for all loadable assets. It holds the name, the state, the reference count and the stream to
// read from.
//
// The asset manager creates one object for each database entry in use and moves it through the states. Only
// one stage of the pipeline may end each state, so the asset needs no lock. Derived classes override Load.
// Every request takes a reference, which the user releases with KZAssetManager::ReleaseAsset. Assets without
// references are deleted in the End Frame job.

#include "engine/fileio/kzfilename.h"
#include "engine/fileio/kzserializable.h"
#include "engine/fileio/kzstream.h"

#include <atomic>

class KZPackFileAsset;

enum class KZAssetState : u32 {
    Unloaded,
    Requested,
    WaitingForPackMemory,
    FileIO,
    WaitingForPackFile,
    FileIOComplete, // the file has been read, but dependencies may still be loading
    Parsing,
    Loaded,
    Failed,
};
constexpr u32 cNumAssetStates = 9;

class KZAsset : public KZTypedClass {
public:
    KZAsset();
    ~KZAsset() override;

    const KZFileName& GetFileName() const { return mFileName; }
    u32 GetRadId() const { return mRadId; }
    KZAssetState GetState() const { return mState; }
    bool IsLoaded() const { return mState == KZAssetState::Loaded; }
    i32 GetRefCount() const { return mRefCount; }
    u16 GetPriority() const { return mPriority; }

    // Taking the first reference also requests the asset's dependencies, and releasing the last one releases
    // them.
    void AddRef();
    i32 Release();

    // Parses the stream on any job thread. A class that finishes later on another thread clears
    // `loadComplete` and calls AssetLoadComplete itself. On failure it clears mLoadSucceeded.
    virtual void Load(bool* loadComplete);
    virtual void AssetLoadComplete();
    // Called when the file could not be read. Return true if Load should run without it.
    virtual bool OnLoadFailed() { return false; }

    // Returns true once the first reload has begun.
    bool IsReloading() const { return mReloading; }
    // During a reload, and if it fails, the asset keeps its old data. Only the End Frame job replaces it.
    bool HasData() const { return IsLoaded() || IsReloading(); }

    // The parse job calls this.
    void LoadNow();

    // These are for the code that reads the asset's file.
    void SetStream(KZStream* stream);
    bool ReleaseStreamAndHandleFailure();

    // These return the seconds most recently spent in a state, and the seconds from the request until the
    // asset was loaded.
    f64 GetStateTime(KZAssetState state) const;
    f64 GetTotalLoadTime() const;
    static bool CompareLoadTimes(const KZAsset* a, const KZAsset* b) {
        return a->GetTotalLoadTime() < b->GetTotalLoadTime();
    }

protected:
    bool mLoadSucceeded = true;
    KZSafePtr<KZStream> mStream; // the asset holds a reference to it

private:
    friend class KZAssetManager;

    KZAssetState SetState(KZAssetState state);
    bool ReadPackedStream();

    KZFileName mFileName;
    u32 mRadId = 0;
    std::atomic<KZAssetState> mState{KZAssetState::Unloaded};
    std::atomic<i32> mRefCount{0};
    std::atomic<u16> mPriority{0}; // a later request may raise it
    KZAllocationCategory mMemoryCategory = KZAllocationCategory::Default;
    bool mInDocumentsFolder = false;
    bool mUseCompiledDirectory = true;
    bool mReloading = false;
    bool mLoadCompleteReported = false;

    // The location of the data if it comes from a pack. The asset holds a reference to the pack until it is
    // loaded.
    KZPackFileAsset* mPackFile = nullptr;
    u32 mPackOffset = 0;
    u32 mPackedSize = 0;
    u32 mUnpackedSize = 0;

    std::atomic<f64> mStateTimes[cNumAssetStates] = {};
    std::atomic<f64> mStateStartTime;

    KZ_CLASS(KZAsset, KZTypedClass)
};
