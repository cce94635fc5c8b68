#pragma once

// The base of every loadable asset: its name, its state, its references and the bytes it is read from.
//
// The asset manager makes one object for each database entry in use and moves it through the states; each
// state is left by one stage only, so the asset itself needs no lock. An asset class overrides Load. Its
// users take a reference (every request does), and give it back through KZAssetManager::ReleaseAsset; assets
// without references die in the End Frame job.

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
    FileIOComplete, // the bytes are here, dependencies may still be loading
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

    // The first reference holds the assets that this one depends on, the last one lets them go.
    void AddRef();
    i32 Release();

    // Parses the stream, on any job thread. A class that finishes later, on another thread, clears the flag
    // and calls AssetLoadComplete itself. What cannot be read clears mLoadSucceeded.
    virtual void Load(bool* loadComplete);
    virtual void AssetLoadComplete();
    // The file could not be read. True when the class can do without it and Load shall run.
    virtual bool OnLoadFailed() { return false; }

    // From the first reload on.
    bool IsReloading() const { return mReloading; }

    // What the parse job runs.
    void LoadNow();

    // For whoever brings the asset's bytes.
    void SetStream(KZStream* stream);
    bool ReleaseStreamAndHandleFailure();

    // Seconds of the latest stay in the state, and from the request until the asset was loaded.
    f64 GetStateTime(KZAssetState state) const;
    f64 GetTotalLoadTime() const;
    static bool CompareLoadTimes(const KZAsset* a, const KZAsset* b) {
        return a->GetTotalLoadTime() < b->GetTotalLoadTime();
    }

protected:
    bool mLoadSucceeded = true;
    KZSafePtr<KZStream> mStream; // with a reference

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

    // Where the bytes lie when they come from a pack, which the asset holds until it is loaded.
    KZPackFileAsset* mPackFile = nullptr;
    u32 mPackOffset = 0;
    u32 mPackedSize = 0;
    u32 mUnpackedSize = 0;

    std::atomic<f64> mStateTimes[cNumAssetStates] = {};
    std::atomic<f64> mStateStartTime;

    KZ_CLASS(KZAsset, KZTypedClass)
};
