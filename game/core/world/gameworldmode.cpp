#include "game/core/world/gameworldmode.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserializecontext.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/world/gameworld.h"
#include "game/core/world/gameworldasset.h"

namespace {

constexpr KZLogCategory cLog = KZLogCategory::GameWorldMode;

// The asset comes with a reference. Returns null when the name is not that of a level.
GameWorldAsset* RequestWorldAsset(const KZFileName& name, KZAssetLoader* loader) {
    KZAsset* asset =
        gpAssetManager->FindAssetId(name) == cNoRadId ? nullptr : gpAssetManager->RequestAsset(name, loader);
    if (asset && !asset->IsA(GameWorldAsset::cTypeHash))
        gpAssetManager->ReleaseAsset(std::exchange(asset, nullptr)->GetRadId());
    return static_cast<GameWorldAsset*>(asset);
}

void Release(KZSafePtr<GameWorldAsset>& asset) {
    if (const GameWorldAsset* held = std::exchange(asset, nullptr))
        gpAssetManager->ReleaseAsset(held->GetRadId());
}

} // namespace

GameWorld* GetCurrentGameWorld() {
    const auto* mode =
        gpGameManager ? dynamic_cast<GameWorldMode*>(gpGameManager->GetCurrentMode()) : nullptr;
    return mode ? mode->GetGameWorld() : nullptr;
}

GameWorldMode::GameWorldMode() {
    if (!gpCommandLineArgs->IsSpecified(KZOption::Vlw))
        return;
    mWorldFileName = gpCommandLineArgs->GetParameter(KZOption::Vlw);
    mLoadSource = KZFile::Exists(mWorldFileName) ? LoadSource::Disk : LoadSource::AssetManager;
}

GameWorldMode::~GameWorldMode() = default;

GameWorld* GameWorldMode::GetGameWorld() const {
    return mGameWorld;
}

GameWorldAsset* GameWorldMode::GetWorldAsset() const {
    return mWorldAsset;
}

// Loading.

void GameWorldMode::QueueLoadFromAssetManager(const KZFileName& name) {
    KZLogPrintf(cLog, KZLogLevel::Info, "Queuing game world load from asset manager. ( \"%s\" )",
                name.GetUtf8Ptr());
    QueueLoad(name, LoadSource::AssetManager);
}

void GameWorldMode::QueueLoadFromDisk(const KZFileName& name) {
    KZLogPrintf(cLog, KZLogLevel::Info, "Queuing game world load from disk. ( \"%s\" )", name.GetUtf8Ptr());
    QueueLoad(name, LoadSource::Disk);
}

void GameWorldMode::QueueLoad(const KZFileName& name, LoadSource source) {
    Unload();
    mWorldFileName = name;
    mLoadSource = source;
}

void GameWorldMode::LoadBlockFileList(const KZFileName& name) {
    Release(mBlockFileListAsset);
    mBlockFileListAsset = RequestWorldAsset(name, this);
    if (!mBlockFileListAsset)
        KZLogPrintf(cLog, KZLogLevel::Error, "Failed to load block file list GameWorldAsset \"%s\".",
                    name.GetUtf8Ptr());
}

bool GameWorldMode::IsWaitingForBlockFileList() const {
    return mBlockFileListAsset != nullptr;
}

void GameWorldMode::Update(f32 deltaTime) {
    if (mLoadSource != LoadSource::None && !mGameWorld && gBlockContent && !gBlockContent->IsLoading() &&
        !IsWaitingForBlockFileList() && IsReadyToLoadWorld())
        ContinueLoad();
    KZApplicationMode::Update(deltaTime);
}

// Takes the next step of the queued load. The blocks are requested here if nobody has done so.
void GameWorldMode::ContinueLoad() {
    if (mLoadSource == LoadSource::Disk) {
        if (!mWorldAsset)
            OpenMapFile();
        else if (gBlockContent->IsLoaded())
            FinishLoadFromDisk(true);
        else
            gBlockContent->LoadBlocksForWorld(mWorldAsset->ReadDependentAssets());
    } else if (!mWorldAsset) {
        if (gBlockContent->IsLoaded() || gpAssetManager->FindAssetId(mWorldFileName) == cNoRadId)
            LoadFromAssetManager();
        else
            LoadBlockFileList(mWorldFileName);
    }
}

void GameWorldMode::LoadFromAssetManager() {
    const char* name = mWorldFileName.GetUtf8Ptr();
    KZLogPrintf(cLog, KZLogLevel::Info, "Loading game world from asset manager. ( \"%s\" )", name);
    OnLoadWorldFromAssetBegin();
    mWorldAsset = RequestWorldAsset(mWorldFileName, this);
    if (!mWorldAsset) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "Failed to load game world from asset manager. ( \"%s\" )",
                    name);
        mLoadSource = LoadSource::None;
    }
    OnLoadWorldFromAssetRequested();
    Release(mPreviousWorldAsset);
}

void GameWorldMode::OnAssetLoaded(KZAsset* asset, bool success) {
    const char* name = asset->GetFileName().GetUtf8Ptr();
    if (asset == mBlockFileListAsset) {
        if (success && gBlockContent)
            gBlockContent->LoadBlocksForWorld(mBlockFileListAsset->ReadDependentAssets());
        else
            KZLogPrintf(cLog, KZLogLevel::Error, "Failed to load block file list GameWorldAsset \"%s\".",
                        name);
        KeepAsPreviousAsset(std::exchange(mBlockFileListAsset, nullptr)); // It will be asked for again soon.
    } else if (asset == mWorldAsset && mLoadSource == LoadSource::AssetManager) {
        KZLogPrintf(cLog, KZLogLevel::Verbose, "GameWorld asset loaded: %s", name);
        mLoadSource = LoadSource::None;
        if (AdoptWorldOf(success ? mWorldAsset.Get() : nullptr))
            OnWorldLoaded();
    }
}

void GameWorldMode::OpenMapFile() {
    KZLogPrintf(cLog, KZLogLevel::Info, "Loading game world from disk. ( \"%s\" )",
                mWorldFileName.GetUtf8Ptr());
    OnLoadWorldFromDiskBegin();
    KZStream* stream = KZStream::Create();
    stream->AddRef();
    if (stream->OpenAndReadAll(mWorldFileName)) {
        mWorldAsset = KZCreate<GameWorldAsset>();
        mWorldAssetFromDisk = true;
        mWorldAsset->SetFile(mWorldFileName, stream);
        gBlockContent->LoadBlocksForWorld(mWorldAsset->ReadDependentAssets());
    }
    stream->Release();
    if (!mWorldAsset || gBlockContent->IsLoaded())
        FinishLoadFromDisk(mWorldAsset != nullptr);
}

void GameWorldMode::FinishLoadFromDisk(bool isOpen) {
    if (AdoptWorldOf(isOpen ? mWorldAsset.Get() : nullptr))
        OnWorldLoadedFromDisk(true);
    mLoadSource = LoadSource::None;
    OnWorldLoaded();
    Release(mPreviousWorldAsset);
}

// A world that could not be read whole is thrown away.
bool GameWorldMode::AdoptWorldOf(GameWorldAsset* asset) {
    GameWorld* world = asset ? asset->CreateGameWorld() : nullptr;
    if (world && asset->IsUsable()) {
        mGameWorld = world;
        DeleteOldWorld();
        return true;
    }
    KZLogPrintf(cLog, KZLogLevel::Error, "Failed to serialize GameWorldAsset \"%s\".",
                mWorldFileName.GetUtf8Ptr());
    if (world) {
        world->DestroyWorldObjects();
        gpObjectManager->AddToDeleteList(world);
    }
    return false;
}

void GameWorldMode::CreateNewWorld() {
    KZLogPrintf(cLog, KZLogLevel::Info, "Creating new game world.");
    Unload();
    mLoadSource = LoadSource::None;
    mGameWorld = KZCreate<GameWorld>("GameWorld");
    DeleteOldWorld();
    OnWorldLoaded();
}

// Unloading.

void GameWorldMode::Unload() {
    KZLogPrintf(cLog, KZLogLevel::Info, "Unloading game world.");
    OnUnloadWorldBegin();
    if (mGameWorld) {
        mGameWorld->DeleteBlocks(false);
        mGameWorld->DestroyWorldObjects();
        DeleteOldWorld();
        mOldGameWorld = std::exchange(mGameWorld, nullptr);
    }
    mLoadSource = LoadSource::None; // A load that is queued or under way ends here.
    if (GameWorldAsset* asset = std::exchange(mWorldAsset, nullptr)) {
        if (std::exchange(mWorldAssetFromDisk, false))
            gpObjectManager->AddToDeleteList(asset);
        else
            KeepAsPreviousAsset(asset);
    }
    Release(mBlockFileListAsset);
    if (gPathSystem)
        gPathSystem->DestroyAllGraphs();
    OnUnloadWorldComplete();
}

void GameWorldMode::KeepAsPreviousAsset(GameWorldAsset* asset) {
    Release(mPreviousWorldAsset);
    mPreviousWorldAsset = asset;
}

void GameWorldMode::DeleteOldWorld() {
    gpObjectManager->AddToDeleteList(std::exchange(mOldGameWorld, nullptr));
}

void GameWorldMode::Reset() {
    Release(mPreviousWorldAsset);
    DeleteOldWorld();
}

void GameWorldMode::Deactivate() {
    Unload();
    KZApplicationMode::Deactivate();
}

void GameWorldMode::Shutdown() {
    GameWorldMode::Reset();
}

// Saving.

bool GameWorldMode::SaveWorld(const KZFileName& name) {
    KZLogPrintf(cLog, KZLogLevel::Info, "Saving game world ( \"%s\" ) to disk.", name.GetUtf8Ptr());
    OnSaveWorldBegin();
    KZSerializeContext context(name);
    KZStream stream;
    const bool ok = KZ_ASSERT(mGameWorld, "Attempting to serialize a NULL game world!") &&
                    stream.Open(name, true) && GameWorldAsset::WriteHeader(&context, &stream, *mGameWorld) &&
                    SerializeWorld(&context, &stream, true) && context.PostSerialize(true) && stream.Close();
    return OnSaveWorldComplete(ok);
}

bool GameWorldMode::SerializeWorld(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    return KZ_ASSERT(mGameWorld, "Attempting to serialize a NULL game world!") &&
           mGameWorld->Serialize(context, stream, isWriting);
}

bool GameWorldMode::SerializeWorldCheckpoint(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    if (!KZ_ASSERT(mGameWorld, "Attempting to serialize a NULL game world!"))
        return false;
    const bool ok = mGameWorld->SerializeCheckpoint(context, stream, isWriting);
    if (!isWriting)
        OnWorldLoaded();
    return ok;
}
