#include "tools/kzassets/level.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzserializecontext.h"
#include "engine/messages/kzmessagemanager.h"
#include "engine/threads/kzframejob.h"
#include "engine/utilities/debug/kzloglimit.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/roads/roadblock.h"
#include "game/core/world/gameworld.h"
#include "game/core/world/gameworldasset.h"
#include "tools/kzassets/levelcatalog.h"
#include "tools/kzassets/levelchecks.h"
#include "tools/kzassets/levelreader.h"

#include <fstream>
#include <functional>

#include <pthread.h>

namespace fs = std::filesystem;

namespace {

// Sets up the part of the engine that blocks need, without assets and graphics.
class Workshop {
public:
    Workshop() {
        gLogLevelWithoutLog = KZLogLevel::Error;
        gpObjectManager = new KZObjectManager;
        gpMessageManager = new KZMessageManager;
        gBlockContent = KZCreate<BlockContent>();
        gPathSystem = KZCreate<PathSystem>();
    }
    ~Workshop() {
        gpObjectManager->AddToDeleteList(gpObjectManager->GetObjectByHandle(cGameWorldHandle));
        gpObjectManager->AddToDeleteList(std::exchange(gPathSystem, nullptr));
        gpObjectManager->AddToDeleteList(std::exchange(gBlockContent, nullptr));
        gpObjectManager->ProcessDeleteList(true);
        gpObjectManager->Shutdown();
        gpMessageManager->Shutdown();
        delete gpObjectManager;
        gpObjectManager = nullptr;
        delete gpMessageManager;
        gpMessageManager = nullptr;
        SetPlainSerializableHooks();
    }

private:
    KZFrameJobScope mScope{KZFrameJob::Update};
};

// Roads are stored recursively, so this takes a thread with as much stack as the game's job threads have.
void RunInWorkshop(const fs::path& path, CompiledAsset* asset, const std::function<void()>& work) {
    constexpr size_t cStackSize = 64 << 20;
    std::function<void()> task = [&] {
        const Workshop workshop;
        try {
            work();
        } catch (const modelmaker::Mistake& mistake) {
            asset->mErrors.push_back(path.string() + ": " + mistake.text);
        } catch (const std::exception& problem) {
            asset->mErrors.push_back(path.string() + ": " + problem.what());
        }
    };
    const auto run = [](void* function) -> void* {
        (*static_cast<std::function<void()>*>(function))();
        return nullptr;
    };
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, cStackSize);
    if (pthread_t thread; pthread_create(&thread, &attributes, run, &task) == 0)
        pthread_join(thread, nullptr);
    else
        asset->mErrors.push_back(path.string() + ": no thread could be started for it");
    pthread_attr_destroy(&attributes);
}

std::string WriteWorld(GameWorld* world) {
    KZSerializeContext context;
    KZStream stream;
    stream.OpenGrowingBuffer();
    if (!GameWorldAsset::WriteHeader(&context, &stream, *world) || !world->Serialize(&context, &stream, true))
        throw modelmaker::Mistake{"the level cannot be written"};
    return {reinterpret_cast<const char*>(stream.GetBuffer()), stream.GetPosition()};
}

// Adds what missions can name.
void AddNames(const GameWorld& world, CompiledAsset* asset) {
    const auto add = [&](NameKind kind, const KZString& name) {
        asset->mReferences.push_back({name.GetUtf8Ptr(), "", kind, NameRole::Defines});
    };
    for (const BlockTransformEditorData& transformation : world.mBlockTransformEditorData)
        add(NameKind::Transformation, transformation.mName);
    add(NameKind::BlockGroup, "*"); // all blocks
    for (const BlockGroup& group : world.mBlockGroups)
        add(NameKind::BlockGroup, group.mName);
    for (const SpawnBlock* spawn : world.mSpawnBlocks) {
        if (spawn->mIsEntry)
            add(NameKind::Entry, spawn->GetName());
        if (spawn->mIsExit)
            add(NameKind::Exit, spawn->GetName());
    }
    for (const Block* block : world.GetBlocksOfGroup("*")) {
        const EventsDescription* events = block->GetEvents();
        for (const Event* event : events ? events->mEvents : KZArray<KZOwned<Event>>())
            add(NameKind::Event, event->mName);
    }
}

// The checks change the world, so they come after it has been stored.
void Check(const fs::path& path, GameWorld* world, LevelCatalog& catalog, const std::vector<u32>& blockLines,
           CompiledAsset* asset) {
    for (PowerCoreHousingBlock* housing : world->mHousingBlocks)
        housing->SetBuildOffset(catalog.GetBonePosition(housing->GetDescription(), cBuildBoneName));
    for (std::string& error : CheckLevel(path.string(), world, blockLines, &asset->mWarnings))
        asset->mErrors.push_back(std::move(error));
    if (world->mBuildableBlocks.empty())
        asset->mWarnings.push_back(path.string() + ": has no pad, so nobody can build a tower");
}

void ReadMapFile(const fs::path& contentFolder, const fs::path& path, CompiledAsset* asset) {
    std::ifstream file(path, std::ios::binary);
    asset->mBytes.assign(std::istreambuf_iterator<char>(file), {});
    KZStream* stream = KZStream::Create();
    stream->AttachBuffer(asset->mBytes.data(), asset->mBytes.size());
    GameWorldAsset map;
    map.SetFile(path.c_str(), stream);

    LevelCatalog catalog(contentFolder, asset);
    for (const KZString& name : map.ReadDependentAssets())
        catalog.UseBlockType(name.GetUtf8Ptr(), 1);
    GameWorld* world = map.CreateGameWorld();
    if (!map.IsUsable())
        throw modelmaker::Mistake{"is no map file, or a damaged one"};

    for (const RoadBlock* road : world->mRoadBlocks)
        catalog.UseAsset(road->mRoadDescriptionName.IsEmpty() ? "Roads/default.road"
                                                              : road->mRoadDescriptionName.GetUtf8Ptr(),
                         1);
    for (const KZString& name : {world->GetSkyboxTexture(), world->GetReflectionMapTexture(),
                                 world->GetLUTTexture(), world->GetBiomeDescriptionName()}) {
        if (!name.IsEmpty())
            catalog.UseAsset(name.GetUtf8Ptr(), 1);
    }
    for (const BlockTransformEditorData& transformation : world->mBlockTransformEditorData) {
        for (const BlockTransformEvent& event : transformation.mEvents)
            catalog.UseEvent(event.mEventName.GetUtf8Ptr(), 1);
    }
    const CameraActionSettings& camera = world->mCameraActionSettings;
    for (const CameraZoomSettings* zoom :
         {&camera.mMaxZoomInSettings, &camera.mIntermediateZoomSettings, &camera.mMaxZoomOutSettings})
        CheckZoom(*zoom);
    AddNames(*world, asset);
    Check(path, world, catalog, {}, asset);
}

} // namespace

void CompileLevel(const fs::path& contentFolder, const fs::path& path, CompiledAsset* asset) {
    RunInWorkshop(path, asset, [&] {
        LevelCatalog catalog(contentFolder, asset);
        auto* world = KZCreate<GameWorld>();
        const std::vector<u32> blockLines = ReadLevel(path, world, catalog, &asset->mErrors);
        if (!asset->mErrors.empty())
            return;
        asset->mBytes = WriteWorld(world);
        AddNames(*world, asset);
        Check(path, world, catalog, blockLines, asset);
    });
}

void CompileMapFile(const fs::path& contentFolder, const fs::path& path, CompiledAsset* asset) {
    RunInWorkshop(path, asset, [&] { ReadMapFile(contentFolder, path, asset); });
}
