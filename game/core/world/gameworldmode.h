#pragma once

// The base of the modes that own a world: the gameplay mode and the editor. It loads the world from an asset or
// from a map file, saves it, and unloads it. The block descriptions must be loaded before the world:
//     LoadBlockFileList(name);           // then wait until !IsWaitingForBlockFileList() and the blocks are loaded
//     QueueLoadFromAssetManager(name);   // OnWorldLoaded follows
// A map file from disk has its blocks loaded by itself. Everything here belongs to the Update job.

#include "engine/core/kzapplicationmode.h"
#include "engine/fileio/kzfilename.h"

class GameWorld;
class GameWorldAsset;

class GameWorldMode : public KZApplicationMode {
public:
    GameWorldMode();
    ~GameWorldMode() override;

    GameWorld* GetGameWorld() const;
    // The asset that is being loaded or that the world came from.
    GameWorldAsset* GetWorldAsset() const;
    const KZFileName& GetWorldFileName() const { return mWorldFileName; }

    // Both unload the present world. The following updates load the new one.
    void QueueLoadFromAssetManager(const KZFileName& name);
    void QueueLoadFromDisk(const KZFileName& name);
    bool IsWorldLoadPending() const { return mLoadSource != LoadSource::None; }
    // Has the block content load the blocks that a world asset uses.
    void LoadBlockFileList(const KZFileName& name);
    bool IsWaitingForBlockFileList() const;

    void CreateNewWorld();
    virtual void Unload();
    bool SaveWorld(const KZFileName& name);

    void OnAssetLoaded(KZAsset* asset, bool success) override;
    // Releases what is left of the previous world.
    void Reset() override;
    void Update(f32 deltaTime) override;
    void Deactivate() override;
    void Shutdown() override;

protected:
    // A mode holds a queued load back with this, for instance until its loading screen is up.
    virtual bool IsReadyToLoadWorld() const { return true; }

    virtual void OnLoadWorldFromAssetBegin() {}
    virtual void OnLoadWorldFromAssetRequested() {}
    virtual void OnLoadWorldFromDiskBegin() {}
    virtual bool OnWorldLoadedFromDisk(bool ok) { return ok; }
    virtual void OnSaveWorldBegin() {}
    virtual bool OnSaveWorldComplete(bool ok) { return ok; }
    virtual void OnUnloadWorldBegin() {}
    virtual void OnUnloadWorldComplete() {}
    // Is called after a world has been created, loaded from an asset or read from a checkpoint, and after every
    // attempt to load from disk. After a failed attempt there is no world.
    virtual void OnWorldLoaded() {}

    virtual bool SerializeWorld(KZSerializeContext* context, KZStream* stream, bool isWriting);
    virtual bool SerializeWorldCheckpoint(KZSerializeContext* context, KZStream* stream, bool isWriting);

private:
    enum class LoadSource : u32 { None, AssetManager, Disk };

    void QueueLoad(const KZFileName& name, LoadSource source);
    void ContinueLoad();
    void LoadFromAssetManager();
    void KeepAsPreviousAsset(GameWorldAsset* asset);
    void OpenMapFile();
    void FinishLoadFromDisk(bool isOpen);
    bool AdoptWorldOf(GameWorldAsset* asset);
    void DeleteOldWorld();

    KZFileName mWorldFileName;
    LoadSource mLoadSource = LoadSource::None;
    // It holds a reference, or owns the asset if the world came from disk.
    KZSafePtr<GameWorldAsset> mWorldAsset;
    bool mWorldAssetFromDisk = false;
    KZSafePtr<GameWorldAsset> mBlockFileListAsset; // holds a reference
    KZSafePtr<GameWorld> mGameWorld;
    // Both are kept until the next world is in place, so that what the two worlds share stays loaded.
    KZSafePtr<GameWorld> mOldGameWorld;
    KZSafePtr<GameWorldAsset> mPreviousWorldAsset;

    KZ_CLASS(GameWorldMode, KZApplicationMode)
};

// The world of the current mode, or null.
GameWorld* GetCurrentGameWorld();
