/*
 * Runs the whole application without a display, from the command line to the shutdown, and checks
 * it from inside its main loop. Run() writes the asset database, opens a window and hands the
 * test's game to a game manager, which has its modes made by that game. Each mode notes its calls
 * in a list of the game and calls the test's script once per update, with its own count of frames.
 * All modes share that script, so it has to ask which one is current. A script normally has to
 * request the end, or the main loop goes on.
 */
#include "engine/assets/kzdataassets.h"
#include "engine/audio/kzaudiomanager.h"
#include "engine/core/app/kzmain.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/graphics/kzenginesettings.h"
#include "engine/graphics/kzgamecamera.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/math/kzrandom.h"
#include "engine/messages/kzpost.h"
#include "host/window/window.h"
#include "tests/engine/assets/assetworld.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A mode that records the calls that it receives, and runs the test's script once a frame.
class ScriptedMode : public KZApplicationMode {
public:
    // Keeps pointers to the notes and the script of the game, which must therefore outlive the
    // mode.
    ScriptedMode(std::string name, std::vector<std::string>* notes, const std::function<void(u32)>* script)
        : mNoteName(std::move(name)), mpNotes(notes), mpScript(script) {}

    void Activate() override {
        KZApplicationMode::Activate();
        Note("activate");
    }
    void Deactivate() override {
        KZApplicationMode::Deactivate();
        Note("deactivate");
    }
    void FixedUpdate(f32) override { ++mNumSteps; }
    void Update(f32 deltaTime) override {
        Note("update " + std::to_string(mNumSteps));
        // Starts the count anew, so each note tells the fixed steps since the previous update.
        mNumSteps = 0;
        (*mpScript)(mNumFrames++);
        KZApplicationMode::Update(deltaTime);
    }
    void DoAsyncUpdate() override { ++mNumAsyncUpdates; }
    void EndFrame() override {
        // All jobs of the frame are over. A frame during which the shutdown begins may leave the asynchronous update out.
        EXPECT_TRUE(mNumAsyncUpdates == mNumFrames || gpGameManager->IsShuttingDown());
        Note("end");
    }

private:
    void Note(const std::string& what) { mpNotes->push_back(mNoteName + " " + what); }

    std::string mNoteName;
    std::vector<std::string>* mpNotes;
    const std::function<void(u32)>* mpScript;
    u32 mNumSteps = 0;
    u32 mNumFrames = 0;
    // Atomic, because the asynchronous update may run on another thread than the rest of the mode.
    std::atomic<u32> mNumAsyncUpdates = 0;
};

// Draws nothing, and so needs no effects.
class TestGraphicsManager : public KZGraphicsManager {
public:
    explicit TestGraphicsManager(bool works) : mWorks(works) {}
    bool SupportsScreenSegmentCount(u32) const override { return true; }
    using KZManager::Initialize;
    // Calls the base of all managers directly and so passes over the start of the graphics
    // manager, which would need effects. A result of 0 means failure.
    u32 Initialize(const KZManagerInitParams* params) override {
        StartLoad();
        return mWorks ? KZManager::Initialize(params) : 0;
    }

protected:
    void CreateScreenRenderTargets(KZRenderContext*) override {}
    void DestroyScreenRenderTargets(KZRenderContext*) override {}
    KZRenderMode GetDefaultRenderMode() const override { return KZRenderMode::ForwardShading; }

private:
    bool mWorks;
};

class TestGame : public KZGame {
public:
    KZGraphicsManager* CreateGraphicsManager() override { return new TestGraphicsManager(mHasGraphics); }
    KZAssetManager* CreateAssetManager() override { return new KZAssetManager; }
    // The number of the mode becomes its name in the notes, as in "3 activate".
    KZApplicationMode* CreateMode(KZApplicationModeId id) override {
        return new ScriptedMode(std::to_string(static_cast<u32>(id)), &mNotes, &mScript);
    }
    void InitializeSystems(const KZManagerInitParams*) override {
        static const std::vector<const char*> cNames(200, "");
        gpAudioManager->SetGameCueNames(cNames);
    }
    void ShutdownSystems() override {}

    std::vector<std::string> mNotes;
    std::function<void(u32 frame)> mScript;
    bool mHasGraphics = true;
};

class Program : public testing::Test {
protected:
    // Runs the whole program without a display. The script gets the number of the current mode's frame.
    bool Run(const char* options, std::function<void(u32)> script) {
        // Without these variables no display is found, even on a machine that has one. They stay
        // unset for the rest of the process.
        for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY"})
            unsetenv(name);
        // The tests add their assets before they call Run(), because the database is written here.
        mAssets.WriteDatabase();
        gpCommandLineArgs->Initialize(options);
        std::string error;
        const auto window = host::window::Window::Open({}, &error);
        // 1600 / 800 gives the aspect ratio of 2 on which the numbers of the camera test rest.
        const KZManagerInitParams params = {
            .mWindow = window.get(), .mRenderWidth = 1600, .mRenderHeight = 800};
        mGame.mScript = std::move(script);
        KZGameManager manager(&mGame);
        // The function limits the tolerance for assertions to the start; one in the main loop
        // still counts.
        const auto initialize = [&] {
            const ExpectedAssertions expected; // there are no settings
            return manager.Initialize(&params);
        };
        // If the start fails, the main loop is left out, but the shutdown below takes place all
        // the same.
        const bool result = initialize() && manager.RunMainLoop();
        manager.Shutdown();
        // The manager is a local object, and a test may call Run() several times, so no pointer to
        // it may stay behind.
        gpGameManager = nullptr;
        return result;
    }

    AssetWorld mAssets; // for its folder and files
    TestGame mGame;
};

TEST_F(Program, RunsFramesAndSwitchesModesBetweenThem) {
    bool wasPaused = false;
    EXPECT_TRUE(Run("-mode gameplaymode", [&](u32 frame) {
        KZApplicationMode* mode = gpGameManager->GetCurrentMode();
        // Reached once the switch requested in the other branch has happened. Both pauses must be
        // in force by then.
        if (mode == gpGameManager->GetMode(KZApplicationModeId::Editor)) {
            wasPaused = mode->IsPaused() && gpGameManager->IsEnginePaused();
            KZPost<MessageType::QuitApplication>(cNoHandle, cGameManagerHandle);
        } else if (frame == 0) {
            EXPECT_EQ(gFrameDeltaTime, 1.0f);
            KZPost<MessageType::SetApplicationMode>(cNoHandle, cGameManagerHandle, 2);
            gpGameManager->RequestEnginePause(true, true, false);
            EXPECT_FALSE(mode->IsPaused()); // from the next frame on
        }
    }));
    EXPECT_TRUE(wasPaused);
    // The number of frames in the second mode is not fixed, so only the first five notes are
    // compared. The check comes first, as resize() would pad a shorter list with empty notes.
    ASSERT_GE(mGame.mNotes.size(), 6u);
    mGame.mNotes.resize(5);
    // The old mode finishes its frame before it is deactivated, and only then is the new one
    // activated. The first frame lasts one second, for which 33 fixed steps run before the update.
    EXPECT_THAT(mGame.mNotes,
                ElementsAre("3 activate", "3 update 33", "3 end", "3 deactivate", "2 activate"));
}

TEST_F(Program, DrawsOtherRandomNumbersAtEachStartUnlessItPlaysARecording) {
    const auto draw = [&](const char* options) {
        std::pair<u32, u32> numbers;
        EXPECT_TRUE(Run(options, [&](u32 frame) {
            // Only the first frame counts: a further one before the program ends would overwrite
            // the numbers.
            if (frame == 0)
                numbers = {gpRandom->Next(), gCosmeticRandom.Next()};
            gpGameManager->RequestQuit();
        }));
        return numbers;
    };
    const auto recorded = draw("-record start.recording");
    const auto other = draw("");
    EXPECT_NE(recorded.first, other.first);
    EXPECT_NE(recorded.second, other.second);
    // Compares the pair, so the recording has to restore both generators.
    EXPECT_EQ(draw("-playback start.recording"), recorded);
}

TEST_F(Program, SeesTheWorldThroughItsCamera) {
    KZEngineSettings engineSettings;
    engineSettings.mGraphicsSettings.mCameraNear = 2.0f;
    engineSettings.mGraphicsSettings.mCameraFar = 1000.0f;
    engineSettings.mGraphicsSettings.mCameraHFOV = 90.0f;
    engineSettings.mGraphicsSettings.mFirstPersonCameraHFOV = 60.0f;
    KZGlobalSettings settings;
    settings.mEngineSettingsFileName = "engine.settings";
    mAssets.Add("engine.settings", AssetWorld::Store(&engineSettings), KZSerializedDataAsset::cTypeHash);
    mAssets.Add("settings.global", AssetWorld::Store(&settings), KZSerializedDataAsset::cTypeHash, {0});

    KZAsset* asset = nullptr;
    KZGameCamera* camera = nullptr;
    // Refers to the camera variable, which is still null here, so it may be called only after the
    // camera has been made.
    const auto look = [&] {
        KZVector3 screen;
        camera->SetPosition({10, 0, 0});
        EXPECT_TRUE(camera->WorldToScreen({10, 100, 0}, screen)); // straight ahead
        EXPECT_NEAR(screen.x, 0.0f, 1e-4f);
        EXPECT_NEAR(screen.y, 0.0f, 1e-4f);
        // A point behind the camera has no place on the screen.
        EXPECT_FALSE(camera->WorldToScreen({10, -100, 0}, screen));
        // Depth 0 lies on the near plane, 2 units ahead.
        EXPECT_LT((camera->ScreenToWorld({0, 0}, 0.0f) - KZVector3(10, 2, 0)).Length(), 1e-3f);
        // Up and to the right: the top edge lies 90 / 2 degrees above the middle.
        EXPECT_TRUE(camera->WorldToScreen({110, 100, 50}, screen));
        // At distance 100 half the height is 100 * tan 45 = 100 and half the width is 200. The
        // offset of 100 to the right and 50 up gives 100 / 200 and 50 / 100.
        EXPECT_NEAR(screen.x, 0.5f, 1e-4f);
        EXPECT_NEAR(screen.y, 0.5f, 1e-4f);
        // Depth 1 is the far plane. At 1000 half the width is 2000 and half the height 1000, so
        // the point lies 1000 to the right of the camera and 500 above it. The tolerance is wider
        // this far out.
        EXPECT_LT((camera->ScreenToWorld({0.5f, 0.5f}, 1.0f) - KZVector3(1010, 1000, 500)).Length(), 1.0f);

        // A height of 0 would give no aspect ratio, so the old one must stay.
        gpGameManager->PostWindowResized(800, 0); // changes nothing
        EXPECT_EQ(camera->GetAspectRatio(), 2.0f);
        // A taller window shows more, also while the game is paused and the camera is not updated.
        const KZVector3 above(10, 100, 150);
        // At distance 100 the view reaches 100 upwards, less than 150. To touch the sphere after
        // the next call it has to reach almost 150.
        EXPECT_TRUE(camera->GetFrustum().IsSphereOutside(above, 1.0f));
        gpGameManager->PostWindowResized(800, 600);
        EXPECT_FALSE(camera->GetFrustum().IsSphereOutside(above, 1.0f));
        gpGameManager->PostWindowResized(800, 800);
        EXPECT_EQ(camera->GetAspectRatio(), 1.0f);
        // In a very tall one, what is above the middle stays there.
        camera->SetFieldOfView(40.0f);
        gpGameManager->PostWindowResized(200, 800);
        EXPECT_TRUE(camera->WorldToScreen({10, 100, 50}, screen));
        // The point is 50 above the middle at distance 100, so this keeps half the height below 50
        // / 0.3, about 167. The view must not grow without limit as the window gets narrower.
        EXPECT_GT(screen.y, 0.3f);
        camera->MoveTo({1, 2, 3});
    };
    EXPECT_TRUE(Run("", [&](u32 frame) {
        if (frame == 0)
            asset = AssetWorld::Request("settings.global", gpGameManager->GetCurrentMode());
        // Frames may still follow the request to quit. By then the asset is null and the camera
        // may have been deleted, so neither may be touched.
        if (gpGameManager->IsQuitRequested())
            return;
        // The camera is made only now because the near plane, far plane and field of view that
        // look() expects come from the loaded settings.
        if (!camera && asset->IsLoaded()) {
            camera = KZCreate<KZGameCamera>();
            look();
        } else if (camera) {
            camera->Update(0.1f);
            // The target set at the end of look() has to show up after an update; until then the
            // program keeps running.
            if (camera->GetMoveTarget() == KZVector3(1, 2, 3)) {
                gpObjectManager->AddToDeleteList(camera);
                gpAssetManager->ReleaseAsset(asset->GetRadId());
                asset = nullptr;
                gpGameManager->RequestQuit();
            }
        }
    }));
    EXPECT_EQ(gGlobalSettings, nullptr);
}

TEST_F(Program, EndsWithAMessageWhenItsDataAreDamaged) {
    mAssets.Add("broken.settings", "", KZSerializedDataAsset::cTypeHash);
    EXPECT_THAT(ReportsOf([&] {
                    EXPECT_FALSE(Run("", [&](u32 frame) {
                        // The script never asks to quit, so the failed asset alone must end the
                        // main loop and make Run() return false.
                        if (frame == 0)
                            gpGameManager->GetCurrentMode()->AddRequiredAsset(
                                "broken.settings", 0, nullptr, KZAllocationCategory::Default, false);
                    }));
                }),
                HasSubstr("Game data files are corrupt. Please reinstall."));
}

TEST_F(Program, EndsWithAMessageWhenAManagerFails) {
    // Lets the graphics manager return 0 from its start, so the main loop is never entered and an
    // empty script will do.
    mGame.mHasGraphics = false;
    const std::string reports = ReportsOf([&] { EXPECT_FALSE(Run("", [](u32) {})); });
    EXPECT_THAT(reports, HasSubstr("KZGraphicsManager could not be started."));
    EXPECT_THAT(reports, Not(HasSubstr("ASSERT")));
}

} // namespace
