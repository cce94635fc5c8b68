#pragma once

// The owner of the engine's life: makes, starts, updates and ends all managers and application modes, each in
// a fixed order, and runs the frame.
//
// The main thread serves the window. The game runs in jobs: End Frame, alone, then Update beside Render, then
// End Frame again. Update takes the frame's time in steps of 0.03 s, then once as a whole.
//
// Every layer from the assets upwards may call the game manager. Its code knows all managers, so it is in
// core/app.

#include "engine/allocator/kzcontainers.h"
#include "engine/core/kzapplicationmode.h"
#include "engine/math/kzrandom.h"
#include "engine/threads/kzframeclock.h"
#include "engine/threads/kzframesides.h"
#include "engine/core/kzmanager.h"
#include "engine/threads/kztimer.h"
#include "engine/utilities/kzcriticalsection.h"

#include <atomic>
#include <functional>
#include <optional>

class KZAssetManager;
class KZGraphicsManager;
class KZStringTableAsset;

// What the engine asks of the game that it runs.
class KZGame {
public:
    virtual ~KZGame() = default;
    virtual KZGraphicsManager* CreateGraphicsManager() = 0;
    virtual KZAssetManager* CreateAssetManager() = 0;
    virtual KZApplicationMode* CreateMode(KZApplicationModeId id) = 0;
    // Last in the start-up, and right after the last frame.
    virtual void InitializeSystems(const KZManagerInitParams* params) = 0;
    virtual void ShutdownSystems() = 0;
};

enum class KZFatalError : u32 { None = 0, DamagedGameData = 2, Unexpected = 3 };

class KZGameManager : public KZManager {
public:
    explicit KZGameManager(KZGame* game);

    // 0, after a message to the user, when something that the program needs cannot be had. Shutdown follows
    // in any case.
    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    // On the main thread; returns when the program is to end and every manager has loaded. False after a
    // fatal error.
    bool RunMainLoop();
    void Shutdown() override;
    bool IsShuttingDown() const { return mIsShuttingDown; }

    // Ends the program, from any thread; with an error the user gets a message.
    void RequestQuit() { mIsQuitRequested = true; }
    bool IsQuitRequested() const { return mIsQuitRequested; }
    void SetFatalError(KZFatalError error);

    // The switch happens at the end of the frame.
    void SetPendingMode(KZApplicationModeId id);
    KZApplicationMode* GetMode(KZApplicationModeId id) const;
    KZApplicationMode* GetCurrentMode() const { return mCurrentMode; } // null before the first frame
    KZApplicationModeId GetModeId() const { return mModeId; }          // the one last asked for

    // Takes effect at the next Update. All targets hear EnginePause with these values.
    void RequestEnginePause(bool pause, bool showPauseMenu, bool option);
    bool IsEnginePaused() const { return mAppliedPause; }

    // For tests that need the same game every time. Call these before the main loop runs.
    void SetFixedSeed(u32 seed) { mFixedSeed = seed; }
    // Every frame then counts as that long, however long it really took.
    void SetFixedFrameTime(f32 seconds) { mFixedFrameTime = seconds; }
    // Seeds gpRandom anew, with the fixed seed if there is one. Each mission begins with this.
    void ReseedRandom();

    // Seconds since the start, for time stamps, from any thread.
    f64 GetGameTime() const;
    // "120 ( 60)": frames a second, this one's and over a while.
    KZString GetFrameRateText() const;
    bool mShowFrameRate = false;

    // The text in the player's language, from any thread. Without one, false and "STRING NOT FOUND".
    bool GetString(const KZString& key, KZString* out) const;
    u16 GetLanguage() const { return mLanguage; }
    void SetLanguage(u16 language) { mLanguage = language; }
    void AddStringTable(KZStringTableAsset* table);
    void RemoveStringTable(KZStringTableAsset* table);

    // Runs the function in the next Update job, before the managers' updates. The way from the window's
    // thread, and any other, into the game.
    void RunInUpdate(std::function<void()> function);

    // Tell the subscribers about the window. In the Update job.
    void PostWindowActivated(bool active);
    void PostWindowResized(u32 width, u32 height);
    host::window::Window* GetWindow() const { return mWindow; }

    void HandleMessage(KZMessage* message) override;
    bool IsLoaded() override;

private:
    // kzgamemanager.cpp
    void CreateManagers();
    bool InitializeManagers(const KZManagerInitParams* params);
    void CreateModes();
    void ShutdownOnJobThreads();
    void DeleteManagers();

    // kzframecycle.cpp
    static void UpdateJob(void* manager, void*);
    static void EndFrameJob(void* manager, void*);
    void StepFrame();
    void FixedUpdate(f32 deltaTime) override;
    void Update(f32 deltaTime) override;
    void EndFrame();
    void UpdateFrameTime();
    void ApplyPause();
    void ApplyPendingMode();
    void RunFunctions();

    KZGame* mGame;
    host::window::Window* mWindow = nullptr;
    KZArray<KZManager*> mManagers; // in the order of their updates

    KZTimer mTimer;
    std::atomic<f64> mSecondsSinceStart = 0.0; // as of this frame
    f64 mPausedGameTime = 0.0;
    f32 mSimAccumulator = 0.0f; // time that no fixed step has taken yet
    f32 mSmoothedFrameRate = 0.0f;
    f32 mTimeRate = 1.0f;
    f32 mFixedFrameTime = 0.0f; // 0 follows the real time
    std::optional<u32> mFixedSeed;
    KZRandom mSeeds{0}; // one for each mission, so that a recording plays back alike

    KZApplicationMode* mModes[cNumApplicationModes] = {};
    std::atomic<KZApplicationMode*> mCurrentMode = nullptr;
    KZApplicationMode* mPendingMode = nullptr;
    KZApplicationModeId mModeId = KZApplicationModeId::Menu;

    bool mRequestedPause = false;
    bool mAppliedPause = false;
    bool mPauseOptions[2] = {};

    std::atomic<bool> mIsQuitRequested = false;
    std::atomic<bool> mMayQuit = false; // nothing is loading any more
    std::atomic<bool> mIsShuttingDown = false;
    std::atomic<KZFatalError> mFatalError = KZFatalError::None;

    KZCriticalSection mFunctionsLock{"KZGameManager"};
    KZArray<std::function<void()>> mFunctions; // for the next Update
    mutable KZCriticalSection mStringTablesLock{"KZGameManager string tables"};
    KZArray<KZStringTableAsset*> mStringTables; // in the order of their sort keys
    u16 mLanguage = 0;

    KZ_CLASS(KZGameManager, KZManager)
};

extern KZGameManager* gpGameManager;
