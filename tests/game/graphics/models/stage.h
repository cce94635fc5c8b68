/*
 * Runs a test script on its own thread in lockstep with the program's frames. RunOnStage starts
 * the program with a Stage in place of the menu; once everything is loaded, Update starts the
 * script and then blocks while the script is running. Run hands control back to Update and waits
 * for the next one, and so do the methods built on it, such as TakePicture and Load. The two
 * semaphores make both sides take turns. When the script returns, Update asks the program to quit,
 * and Shutdown frees what the stage has gathered.
 */
#pragma once

// The whole program with a lit, empty stage, driven by a script that reads from top to bottom:
//     RunOnStage("-forwardshading", [](Stage& stage) {
//         stage.Add(stage.Load("Mobs/drifter.mid"), {0, 0, 0});
//         stage.Run(10);
//         const Picture picture = stage.TakePicture();
//     });
// The script has a thread of its own, but runs only while the Update job waits for it, and counts as that job.
// Every frame lasts 1/30 s.

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/audio/kzaudiomanager.h"
#include "engine/core/app/kzmain.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/lights/kzlightmanager.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/models/kzinstancedgrannydrawable.h"
#include "engine/threads/kzframejob.h"
#include "engine/ui/kzuimanagerscaleform.h"
#include "game/audio/gameaudiocues.h"
#include "game/gameclasses.h"
#include "game/vorlune.h"
#include "tests/game/graphics/picture.h"

#include <iterator>
#include <semaphore>
#include <sstream>
#include <thread>

class Stage : public KZApplicationMode {
public:
    explicit Stage(std::function<void(Stage&)> script) : mScript(std::move(script)) {}

    // Must be called on the script's thread. Each round lets the waiting Update finish its frame,
    // then sleeps until the next Update reaches the stage. With 0 frames it returns at once.
    void Run(u32 frames = 1) {
        for (; frames > 0; --frames) {
            mGameMayGo.release();
            mScriptMayGo.acquire();
        }
    }

    // Runs two frames: one is submitted, and is drawn during the other.
    Picture TakePicture() {
        Run();
        // Set between the two frames, so EndFrame reads the back buffer at the end of the second,
        // when the first frame's submissions have been drawn.
        mWantsPicture = true;
        Run();
        return mPicture;
    }

    // Returns the description in the asset, or null for another kind of asset.
    const KZModelInstanceDescription* Load(const char* name) {
        const KZAsset* asset = mAssets.emplace_back(gpAssetManager->RequestAsset(name, nullptr));
        // Frames go on while the asset loads. A failed asset also ends the wait, and a cast of a
        // null object gives null.
        while (!asset->IsLoaded() && asset->GetState() != KZAssetState::Failed)
            Run();
        const auto* data = dynamic_cast<const KZSerializedDataAsset*>(asset);
        return data ? dynamic_cast<KZModelInstanceDescription*>(data->GetObject()) : nullptr;
    }

    // Describes a model whose levels of detail are the files, each from its distance on.
    KZModelInstanceDescription* Describe(std::initializer_list<std::pair<const char*, f32>> levels) {
        auto* description = mDescriptions.emplace_back(KZCreate<KZModelInstanceDescription>());
        Load("palette.materials");
        Load("palette_player2.materials");
        for (const auto& [file, distance] : levels) {
            Load(file);
            KZModelInstanceLOD& level = description->mModels.emplace_back();
            level.mModelFileName = file;
            level.mMinViewingDistance = distance;
            level.mMaterialListName = {"palette.materials", "palette_player2.materials"};
        }
        description->mModelShadowPass = KZModelShadowPass::Shadows;
        // Comes last, after the levels, their materials and the shadow pass have been filled in.
        description->OnSerializeComplete(nullptr, false);
        return description;
    }

    // A turn of 0 faces +Y, and a quarter turn in radians gives (-1, 0, 0), so positive turns go
    // counterclockwise seen from above. The object lives until Shutdown unless the caller deletes
    // it.
    template <class Object = KZGameObject3D, class Drawable = KZGrannyDrawable>
    Object* Add(const KZModelInstanceDescription* description, const KZVector3& position, f32 turn = 0.0f) {
        auto* object = KZCreate<Object>();
        object->GetWorldPlacement().SetOrientation({-std::sin(turn), std::cos(turn), 0}, KZVector3::cUnitZ);
        object->SetPosition(position);
        auto* drawable = KZCreate<Drawable>();
        drawable->SetModelInstanceDescription(description, object);
        object->template AddComponent<KZSimpleVisualComponent>()->SetModel(drawable);
        return object;
    }

    // Lays a square of floor blocks around the origin, with its top at the height 0.
    KZInstancedGrannyDrawable* AddFloor(i32 blocksPerSide) {
        constexpr f32 cBlockSize = 120.0f;
        KZModelInstanceDescription* description = Describe({{"Blocks/floor_4.glb", 0.0f}});
        const KZBoundingBox box = description->GetBoundingBox();
        auto* floor = static_cast<KZInstancedGrannyDrawable*>(
            Add<KZGameObject3D, KZInstancedGrannyDrawable>(description, {})->GetModelInstance());
        for (i32 i = 0; i < blocksPerSide * blocksPerSide; ++i) {
            // Centres the row: with 6 blocks, index 0 lies at -2.5 * 120 = -300 and index 5 at
            // 300. Subtracting the box's centre and top makes up for a model whose origin is
            // elsewhere.
            const auto getPlace = [&](i32 index) {
                return (index - 0.5f * (blocksPerSide - 1)) * cBlockSize;
            };
            KZMatrix44 world;
            world.SetTranslation({getPlace(i % blocksPerSide) - box.GetCenter().x,
                                  getPlace(i / blocksPerSide) - box.GetCenter().y, -box.mMax.z});
            floor->AddInstance(world);
        }
        return floor;
    }

    // The camera looks down at the point from the south, as it does in the game.
    void LookAt(const KZVector3& point, f32 distance) {
        // Points about 42 degrees down. At a distance of 300, the camera stands some 223 south of
        // the point and 201 above it.
        const KZVector3 direction = KZVector3(0, 1, -0.9f).GetNormalized();
        mCamera->GetWorldPlacement().SetOrientation(direction, KZVector3::cUnitZ);
        mCamera->SetPosition(point - direction * distance);
    }

    void Activate() override {
        KZApplicationMode::Activate();
        gpGameManager->SetFixedFrameTime(1.0f / 30.0f);
        mAssets.push_back(AddRequiredAsset(gGlobalSettingsPath));
    }

    void Update(f32 deltaTime) override {
        KZApplicationMode::Update(deltaTime);
        if (!IsLoaded() || !gpGameManager->IsLoaded() || mIsOver)
            return;
        // The first call starts the thread instead of releasing the semaphore; a count left over
        // would let the script's first Run return without a frame.
        if (mThread.joinable())
            mScriptMayGo.release();
        else
            mThread = std::jthread([this] { RunScript(); });
        mGameMayGo.acquire();
        gpObjectManager->UpdateGameObjects(deltaTime);
        // mIsOver may have changed during the wait above. Later calls return early, as no script
        // is left to release mGameMayGo.
        if (mIsOver)
            gpGameManager->RequestQuit();
    }

    void EndFrame() override {
        if (std::exchange(mWantsPicture, false))
            mPicture = ReadBackBuffer();
    }

    void Shutdown() override {
        // Users go before what they use: objects, then the descriptions their drawables were
        // given, then the assets.
        gpObjectManager->DeleteAllGameObjects();
        for (KZModelInstanceDescription* description : mDescriptions)
            gpObjectManager->DeleteObject(description);
        for (const KZAsset* asset : mAssets)
            gpAssetManager->ReleaseAsset(asset->GetRadId());
    }

private:
    void RunScript() {
        const KZFrameJobScope scope(KZFrameJob::Update);
        mCamera = KZCreate<KZGameCamera>();
        LookAt({}, 300.0f);
        gpGraphicsManager->RequestScreenSegmentCamera(0, mCamera);
        KZDirectionalLightSettings sun;
        sun.mColor = {1.0f, 0.93f, 0.82f, 1.0f};
        sun.mIntensity = 1.2f;
        sun.mDirection = {42, 0, -50};
        gpLightManager->mSun = KZCreate<KZDirectionalLightObject>();
        gpLightManager->mSun->ApplySettings(sun);
        gpLightManager->SetSceneBounds({-900, -900, -40}, {900, 900, 160});
        KZAmbientLightSettings& ambient = gpLightManager->mAmbientLightSettings;
        ambient.mSkyColor = ambient.mHorizonColor = ambient.mGroundColor = {0.7f, 0.75f, 0.8f, 1};
        ambient.mSkyColorIntensity = ambient.mHorizonColorIntensity = ambient.mGroundColorIntensity = 0.36f;
        Run(2);
        mScript(*this);
        // Set before the last release, so the Update that wakes sees it and quits.
        mIsOver = true;
        mGameMayGo.release();
    }

    std::function<void(Stage&)> mScript;
    std::binary_semaphore mScriptMayGo{0}, mGameMayGo{0};
    bool mIsOver = false;
    bool mWantsPicture = false;
    Picture mPicture;
    KZGameCamera* mCamera = nullptr;
    std::vector<KZAsset*> mAssets; // each with a reference
    std::vector<KZModelInstanceDescription*> mDescriptions;
    // Declared last and so destroyed first: its destructor joins the thread while the semaphores
    // and the script still exist.
    std::jthread mThread;
};

inline void RunOnStage(const std::string& options, const std::function<void(Stage&)>& script) {
    struct Game : Vorlune {
        KZApplicationMode* CreateMode(KZApplicationModeId id) override {
            return id == KZApplicationModeId::Menu ? new Stage(mScript) : new KZApplicationMode;
        }
        void InitializeSystems(const KZManagerInitParams*) override {
            gpAudioManager->SetGameCueNames(GetGameAudioCueNames());
        }
        void ShutdownSystems() override {}
        std::function<void(Stage&)> mScript;
    } game;
    game.mScript = script;
    InstallGameFactories();
    KZUIHub::sCreate = nullptr; // or the menus would cover the stage
    // The first word takes the place of the program's name. Options are split at white space, so
    // no value can contain a blank.
    std::istringstream line("stage -skiplauncher -nosound -debugport 0 " + options);
    const std::vector<std::string> words{std::istream_iterator<std::string>(line), {}};
    // These pointers borrow from words, which must stay unchanged until KZMain returns.
    std::vector<const char*> arguments;
    for (const std::string& word : words)
        arguments.push_back(word.c_str());
    KZMain(&game, static_cast<int>(arguments.size()), arguments.data());
}
