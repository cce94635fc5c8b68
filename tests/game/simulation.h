#pragma once

// The simulation with the game's own content, a small level and a session, but without a window, graphics or the
// gameplay mode. It does not need GoogleTest, so benchmarks use it too.
//     Simulation simulation;
//     simulation.BuildLevel();
//     Mob* mob = simulation.SpawnMob("drifter");
//     simulation.RunUntil([&] { return mob->IsHeadingToExit(); });
//
// Frames run on the real job threads, and only when the test asks for them. In between, the Update job waits at
// its start and the test takes its place, so a test may do whatever that job may. Objects die at the end of a
// frame: hold those that may go by safe pointer.
//
// To add a system, derive a class, create the system in its constructor, call WaitForAssets, and override
// FixedUpdate and Update.

#include "engine/assets/kzassetmanager.h"
#include "engine/audio/kzaudiomanager.h"
#include "engine/core/app/kzengineclasses.h"
#include "engine/core/auras/kzaurasystem.h"
#include "engine/core/devtools/kzcheatmanager.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/core/kzstatsmanager.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/math/kzrandom.h"
#include "engine/messages/kzpost.h"
#include "engine/threads/kzframeclock.h"
#include "engine/threads/kzframejob.h"
#include "engine/threads/kzframesides.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/debug/kzjobprofiler.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/paths/levelpaths.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/gamesession.h"
#include "game/core/world/gameworld.h"
#include "game/core/world/simulationstep.h"
#include "game/gameclasses.h"

#include <filesystem>
#include <functional>
#include <semaphore>
#include <string>
#include <vector>

class Simulation : public GameSession {
public:
    static constexpr f32 cFixedStep = 0.03f;
    static constexpr f32 cTileSize = 60.0f;
    static constexpr const char* cSpawnName = "gate";
    static constexpr const char* cHousingName = "housing";

    // The options are those of the command line.
    explicit Simulation(const char* options = "") {
        StartEngine(options);
        gpGameSession = this;
        gBlockContent = KZCreate<BlockContent>();
        gBlockContent->LoadAllBlockAssets();
        gTowerSystem = KZCreate<TowerSystem>();
        gTowerSystem->LoadTowerAssets();
        gMobSystem = KZCreate<MobSystem>();
        gMobSystem->RequireAssets();
        gPowerCoreSystem = KZCreate<PowerCoreSystem>();
        gPowerCoreSystem->RequireAssets();
        gPathSystem = KZCreate<PathSystem>();
        WaitForAssets(
            {gpParticleSystem, gpAuraSystem, gBlockContent, gTowerSystem, gMobSystem, gPowerCoreSystem});
        mWorld = KZCreate<GameWorld>();
    }

    ~Simulation() override {
        mPaths.Clear();
        gpObjectManager->AddToDeleteList(mWorld);
        Discard(gTowerSystem);
        Discard(gMobSystem);
        Discard(gPowerCoreSystem);
        Discard(gPathSystem);
        gpObjectManager->FixedUpdateGameObjects(0.0f); // takes in the newest objects
        gpObjectManager->DeleteAllGameObjects();
        RunEmptyFrames(2);
        Discard(gBlockContent);
        gpGameSession = nullptr;
        StopEngine();
    }

    // The level.

    // Builds a level and its routes from a plan. Each character is a tile of two by two voxels, whose centre
    // GetTileCenter gives:
    //     .  floor             P  a pad
    //     G  the gate, where mobs enter and leave
    //     H  the housing, which fills two by two tiles and needs floor all around
    void BuildLevel(const std::vector<std::string>& plan = {"  P P P ....", //
                                                            "G........HH.", //
                                                            "  P P P .HH.", //
                                                            "        ...."},
                    u16 numCores = 6) {
        for (u32 row = 0; row < plan.size(); ++row)
            for (u32 column = 0; column < plan[row].size(); ++column)
                AddTile(plan[row][column], GetTileCenter(column, row));
        mWorld->UpdateWorldBounds();
        RebuildPaths();

        KZMessageData_SpawnCores cores;
        cores.mCoreHousingBlockName = cHousingName;
        cores.mNumCores = numCores;
        cores.mOwnerId = 1;
        KZPost<MessageType::PowerCoreSpawn>(cNoHandle, cSubscribers, cores);
        RunFrames(1);
    }

    static KZVector3 GetTileCenter(u32 column, u32 row) {
        return {static_cast<f32>(column + 1) * cTileSize, static_cast<f32>(row + 1) * cTileSize, 0.0f};
    }

    // The position is that of the centre of the block's first voxel.
    Block* AddBlock(const char* assetName, const KZVector3& position) {
        KZArray<BlockDescription*> descriptions;
        gBlockContent->GetBlockDescriptions(&descriptions);
        for (const BlockDescription* description : descriptions) {
            if (KZFileName(gBlockContent->GetBlockAssetName(description->mId)) != KZFileName(assetName))
                continue;
            Block* block = gBlockContent->CreateBlock(description->mId);
            block->SetPlacement(position, KZVector3::cUnitY);
            mWorld->PlaceBlock(block, BlockChangeMode::Later);
            return block;
        }
        KZ_FAIL("There is no block %s", assetName);
        return nullptr;
    }

    void RebuildPaths() {
        mPaths.CreatePathGraph(mWorld->mBlocks);
        mPaths.FinishPathGraphs(mWorld, cNoHandle);
    }

    // In the order of the plan.
    BuildableBlock* GetPad(u32 index) const { return mWorld->mBuildableBlocks[index]; }
    PowerCoreHousingBlock* GetHousing() const { return mWorld->FindPowerCoreHousing(cHousingName); }

    // Mobs.

    // A request for a mob that enters and leaves by the gate.
    static KZMessageData_MobSpawn MakeSpawn(const char* mobName, f32 healthScale = 1.0f) {
        KZMessageData_MobSpawn request;
        request.mMobName = mobName;
        request.mEntrySpawnName = request.mExitSpawnName = cSpawnName;
        request.mHealthScale = healthScale;
        return request;
    }
    // These return null when no mob came of the request.
    static Mob* SpawnMob(const KZMessageData_MobSpawn& request) {
        const size_t index = gMobSystem->GetMobs().size();
        KZPost<MessageType::MobSpawn>(cNoHandle, cSubscribers, request);
        return index < gMobSystem->GetMobs().size() ? gMobSystem->GetMobs()[index].Get() : nullptr;
    }
    static Mob* SpawnMob(const char* mobName, f32 healthScale = 1.0f) {
        return SpawnMob(MakeSpawn(mobName, healthScale));
    }
    static Mob* SpawnMobAt(const char* mobName, const KZVector3& position, f32 healthScale = 1.0f) {
        KZMessageData_MobSpawn request = MakeSpawn(mobName, healthScale);
        request.mUseSpawnPos = true;
        request.mSpawnPos = position;
        return SpawnMob(request);
    }
    static void Damage(const Mob* mob, f32 damage, u32 playerId = 1) {
        auto* hit = KZCreate<KZMessageData_MobDamaged>();
        hit->mHandle = mob->GetHandle();
        hit->mDamage = damage;
        hit->mPlayerId = playerId;
        KZPost<MessageType::ApplyDamage>(cNoHandle, mob->GetHandle(), hit);
    }

    // Returns where the player sees the object.
    static KZPlacement GetSeenPlacement(KZGameObject3D* object) {
        KZPlacement placement;
        object->GetPlacement(placement);
        return placement;
    }

    // Time.

    // Runs frames until the condition holds between two of them. Returns false when the game time runs out
    // first. The condition may act too; it runs on the Update job's thread.
    bool RunUntil(const std::function<bool()>& condition, f32 seconds = 120.0f) {
        bool holds = false;
        const f64 end = mTime + seconds;
        RunWhile([&] {
            holds = condition();
            if (holds || mTime >= end)
                return false;
            RunFrame();
            return true;
        });
        return holds;
    }
    void RunFor(f32 seconds) {
        RunUntil([] { return false; }, seconds);
    }
    void RunFrames(u32 count) {
        RunUntil([&] { return count-- == 0; }, cMaxFloat);
    }

    // Runs frames in which no game time passes until all these have loaded.
    void WaitForAssets(std::initializer_list<KZAssetLoader*> loaders) {
        for (KZAssetLoader* loader : loaders)
            RunWhile([&] {
                if (loader->IsLoaded())
                    return false;
                gpMessageManager->Update(0.0f);
                gpAssetManager->Update(0.0f);
                return true;
            });
    }

    GameWorld* GetWorld() const override { return mWorld; }
    PowerCoreHousingBlock* FindPowerCoreHousing(const KZString& name) const override {
        return mWorld->FindPowerCoreHousing(name);
    }
    PowerCoreHousingBlock* FindNearestPowerCoreHousing(const KZVector3& position) const override {
        return mWorld->FindNearestPowerCoreHousing(position);
    }
    f32 GetMissionTime() const override { return static_cast<f32>(mTime); }

    f32 mFrameTime = cFixedStep;
    std::vector<std::string> mComplaints; // the errors and warnings in the log, which is not printed

protected:
    virtual void FixedUpdate(f32 deltaTime) { FixedUpdateSimulation(deltaTime); }
    virtual void Update(f32 deltaTime) { UpdateSimulation(deltaTime); }

    // Deletes a system while its global still names it, as its destructor may need the others.
    template <class T>
    static void Discard(T*& system) {
        gpObjectManager->DeleteObject(system);
        system = nullptr;
    }

private:
    void AddTile(char tile, const KZVector3& center) {
        const KZVector3 position = center + KZVector3(-15.0f, 15.0f, 15.0f);
        if (tile == '.')
            AddBlock("Blocks/floor_2.block", position);
        if (tile == 'P')
            AddBlock("Blocks/pad.block", position);
        if (tile == 'G')
            AddBlock("Blocks/gate.block", position)->SetName(cSpawnName);
        if (tile == 'H' && !GetHousing())
            AddBlock("Blocks/housing.block", position + KZVector3(30.0f, 30.0f, 0.0f))->SetName(cHousingName);
    }

    void RunFrame() {
        gFrameDeltaTime = mFrameTime;
        mTime += mFrameTime;
        for (mStepTime += mFrameTime; mStepTime >= cFixedStep; mStepTime -= cFixedStep) {
            ++gStepCounter;
            gpMessageManager->FixedUpdate(cFixedStep);
            FixedUpdate(cFixedStep * gTimeScale);
        }
        gStepShare = mStepTime / cFixedStep;
        gpMessageManager->Update(mFrameTime);
        gpAssetManager->Update(mFrameTime);
        Update(mFrameTime);
        gpParticleSystem->Update(mFrameTime);
    }

    void RunEmptyFrames(u32 count) {
        RunWhile([&] { return count-- > 0; });
    }

    // Has the Update job call the function, once a frame, until it returns false. That last call must do no
    // frame's work, because the same frame goes on with the next function.
    void RunWhile(std::function<bool()> function) {
        mFunction = std::move(function);
        mJobsTurn.release();
        mTestsTurn.acquire();
    }

    static void UpdateJob(void* argument, void*) {
        const KZFrameJobScope scope(KZFrameJob::Update);
        auto* self = static_cast<Simulation*>(argument);
        while (self->mFunction && !self->mFunction()) {
            self->mTestsTurn.release();
            self->mJobsTurn.acquire();
        }
    }

    static void EndFrameJob(void* self, void*) {
        const KZFrameJobScope scope(KZFrameJob::EndFrame);
        gRenderBufferIndex ^= 1;
        gpObjectManager->ProcessDeleteList(false);
        gpAssetManager->UnloadUnusedAssets(true);
        gpObjectManager->ProcessPendingComponentAdds();
        if (gpParticleSystem)
            gpParticleSystem->UpdateEffectList();
        ++gFrameCounter;
        gpJobQueue->AddJobToThread(cUpdateThreadType, &UpdateJob, self, nullptr);
    }

    void StartEngine(const char* options) {
        // The log's file goes into the test's temporary folder. The compiled content lies beside the program.
        if (const char* folder = std::getenv("XDG_DATA_HOME"))
            std::filesystem::current_path(folder);
        gpCommandLineArgs->Initialize(options);
        KZLog::InitializeGlobalLog();
        std::filesystem::current_path(std::filesystem::read_symlink("/proc/self/exe").parent_path());
        gpLog->RemoveListener("Debugger");
        gpLog->AddListener(
            "Simulation",
            [this](KZLogCategory, KZLogLevel, const char* text) { mComplaints.push_back(text); },
            KZLogLevel::Warning);
        InstallEngineFactories();
        InstallGameFactories();
        KZClassTypes::Create();
        gTimeScale = 1.0f;
        gpRandom = new KZRandom(1);
        gpGameManager = new KZGameManager(nullptr);
        gpObjectManager = new KZObjectManager;
        gpMessageManager = new KZMessageManager;
        gpAssetManager = new KZAssetManager;
        gpAudioManager = new KZAudioManagerNone;
        gpCheatManager = new KZCheatManager;
        gpJobProfiler = new KZJobProfiler;
        gpJobQueue = new KZJobQueue;
        gpJobQueue->StartThreads();
        const KZManagerInitParams params;
        gpObjectManager->Initialize(&params);
        gpObjectManager->RegisterMessageTarget(gpObjectManager, cObjectManagerHandle);
        gpObjectManager->RegisterMessageTarget(gpMessageManager, cMessageManagerHandle);
        gpObjectManager->RegisterMessageTarget(gpAssetManager, cAssetManagerHandle);
        gpObjectManager->RegisterMessageTarget(gpAudioManager, cAudioManagerHandle);
        gpMessageManager->Initialize(&params);
        gpAssetManager->Initialize(&params);
        mFunction = [] { return false; };
        gpJobQueue->Start(&EndFrameJob, this, nullptr);
        mTestsTurn.acquire();

        gpStatsManager = KZCreate<KZStatsManager>();
        gpParticleSystem = KZCreate<KZParticleSystem>();
        gpParticleSystem->StartUp();
        gpAuraSystem = KZCreate<KZAuraSystem>();
        mSettings = gpAuraSystem->AddRequiredAsset(gGlobalSettingsPath);
        gpAuraSystem->StartUp();
    }

    void StopEngine() {
        mFunction = nullptr;
        mJobsTurn.release();
        gpJobQueue->Stop();
        gpAuraSystem->Shutdown();
        Discard(gpAuraSystem);
        Discard(gpStatsManager);
        gpAssetManager->ReleaseAsset(mSettings->GetRadId());
        gpAudioManager->Shutdown();
        gpObjectManager->Shutdown();
        gpParticleSystem->ReleaseAssets();
        Discard(gpParticleSystem);
        gpJobQueue->RunOnThreadType(
            cUpdateThreadType, [](void*, void*) { gpAssetManager->Shutdown(); }, nullptr, nullptr, true);
        gpMessageManager->Shutdown();
        delete std::exchange(gpJobQueue, nullptr);
        delete std::exchange(gpJobProfiler, nullptr);
        delete std::exchange(gpCheatManager, nullptr);
        delete std::exchange(gpAudioManager, nullptr);
        delete std::exchange(gpAssetManager, nullptr);
        delete std::exchange(gpObjectManager, nullptr);
        delete std::exchange(gpMessageManager, nullptr);
        delete std::exchange(gpGameManager, nullptr);
        delete std::exchange(gpRandom, nullptr);
        KZClassTypes::Destroy();
        KZLog::ShutdownGlobalLog();
    }

    const KZFrameJobScope mScope{KZFrameJob::Update};
    std::binary_semaphore mJobsTurn{0}, mTestsTurn{0};
    std::function<bool()> mFunction;
    KZAsset* mSettings = nullptr;
    GameWorld* mWorld = nullptr;
    LevelPaths mPaths;
    f64 mTime = 0.0;
    f32 mStepTime = 0.0f;
};

// Calls a function with every broadcast of a type, for as long as it exists.
//     const MessageSpy deaths(MessageType::MobDied);
//     ...
//     EXPECT_EQ(deaths.GetCount(), 3u);
class MessageSpy {
public:
    explicit MessageSpy(MessageType type, std::function<void(KZMessage*)> function = nullptr) {
        mTarget->mType = type;
        mTarget->mFunction = std::move(function);
        mTarget->Subscribe(type);
    }
    ~MessageSpy() { gpObjectManager->DeleteObject(mTarget); }
    MessageSpy(const MessageSpy&) = delete;
    MessageSpy& operator=(const MessageSpy&) = delete;

    u32 GetCount() const { return mTarget->mCount; }

private:
    struct Target : KZMessageTarget {
        void HandleMessage(KZMessage* message) override {
            if (message->mType != mType)
                return;
            ++mCount;
            if (mFunction)
                mFunction(message);
        }

        MessageType mType{};
        std::function<void(KZMessage*)> mFunction;
        u32 mCount = 0;
    };

    Target* mTarget = KZCreate<Target>();
};
