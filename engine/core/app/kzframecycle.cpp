// The game manager's frame: the window loop on the main thread, and the Update and End Frame jobs.

#include "engine/assets/kzassetmanager.h"
#include "engine/browser/kzbrowsersystem.h"
#include "engine/core/app/kzmain.h"
#include "engine/core/devtools/kzcheatmanager.h"
#include "engine/core/devtools/kzdebugchannel.h"
#include "engine/core/devtools/kzjobgraph.h"
#include "engine/core/devtools/kzmemoryprofiler.h"
#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkmanager.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/threads/kzframejob.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/debug/kzinputrecorder.h"
#include "engine/utilities/debug/kzjobprofiler.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/videoplayer/kzvideoplayer.h"
#include "host/window/messagebox.h"
#include "host/window/window.h"

#include <cmath>

namespace {

constexpr f32 cFixedStep = 0.03f;
constexpr f32 cShortestUpdate = 0.001f;
constexpr f32 cLongestFrame = 1.0f;
constexpr u32 cTurnMilliseconds = 10;

} // namespace

// The window loop.

bool KZGameManager::RunMainLoop() {
    host::window::BeginService();
    gpJobQueue->Start(&EndFrameJob, this, nullptr);
    while (!mIsQuitRequested || !mMayQuit) {
        host::window::Message message;
        while (mWindow->NextMessage(&message))
            MainWindowProc(message);
        gpBrowserSystem->DoMessageLoopWork();
        gpDeviceManager->PollDevices();
        if (KZApplicationMode* mode = mCurrentMode)
            mode->MainThreadUpdate();
        mWindow->Wait(cTurnMilliseconds);
    }
    host::window::EndService();

    if (mFatalError == KZFatalError::None)
        return true;
    StopFrames(); // A game without its files would fill the log until the player has read this.
    host::window::ShowMessageBox("Error",
                                 mFatalError == KZFatalError::DamagedGameData
                                     ? "Game data files are corrupt. Please reinstall."
                                     : "Unexpected Fatal Error!",
                                 host::window::Buttons::Ok);
    return false;
}

void KZGameManager::RunInUpdate(std::function<void()> function) {
    KZScopedLock lock(mFunctionsLock);
    mFunctions.push_back(std::move(function));
}

// The Update job.

void KZGameManager::UpdateJob(void* manager, void* /*unused*/) {
    KZFrameJobScope scope(KZFrameJob::Update);
    static_cast<KZGameManager*>(manager)->StepFrame();
}

void KZGameManager::StepFrame() {
    ApplyPause();
    RunFunctions();
    mSimAccumulator += gFrameDeltaTime;
    while (mSimAccumulator >= cFixedStep) {
        mSimAccumulator -= cFixedStep;
        ++gStepCounter;
        FixedUpdate(cFixedStep);
    }
    gStepShare = mSimAccumulator / cFixedStep;
    Update(gFrameDeltaTime);
    if (mIsQuitRequested)
        gpOnlineManager->StopOpening();
    mMayQuit = IsLoaded();
}

void KZGameManager::RequestEnginePause(bool pause, bool showPauseMenu, bool option) {
    mRequestedPause = pause;
    mPauseOptions[0] = showPauseMenu;
    mPauseOptions[1] = option;
}

void KZGameManager::ApplyPause() {
    if (mRequestedPause == mAppliedPause)
        return;
    mAppliedPause = mRequestedPause;
    KZPost<MessageType::EnginePause>(GetHandle(), cSubscribers, mAppliedPause, mPauseOptions[0],
                                     mPauseOptions[1]);
    gpParticleSystem->SetPaused(mAppliedPause);
}

void KZGameManager::RunFunctions() {
    KZArray<std::function<void()>> functions;
    {
        KZScopedLock lock(mFunctionsLock);
        functions.swap(mFunctions);
    }
    for (const std::function<void()>& function : functions)
        function();
}

void KZGameManager::FixedUpdate(f32 deltaTime) {
    for (KZManager* manager : mManagers)
        manager->FixedUpdate(deltaTime);
    if (mCurrentMode && !mIsShuttingDown)
        mCurrentMode.load()->FixedUpdate(deltaTime);
    gpNetworkManager->FixedUpdate(deltaTime);
}

void KZGameManager::Update(f32 deltaTime) {
    deltaTime = std::max(deltaTime, cShortestUpdate);
    if (gFrameDeltaTime > 0.0f)
        mSmoothedFrameRate +=
            (1.0f - std::exp(-0.98f * deltaTime)) * (1.0f / gFrameDeltaTime - mSmoothedFrameRate);

    if (!mAppliedPause && gpInputBindingTable->WasPressed(KZBindingId::CycleModes)) {
        const u32 next = (static_cast<u32>(mModeId) + 1) % cNumApplicationModes;
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Info, "Switching to the next game mode ( %u )", next);
        SetPendingMode(static_cast<KZApplicationModeId>(next));
    }

    for (KZManager* manager : mManagers)
        manager->Update(deltaTime);
    if (mCurrentMode && !mIsShuttingDown)
        mCurrentMode.load()->Update(deltaTime);
    gpGraphicsManager->PostUpdate();
    gpNetworkManager->Update(deltaTime);
    gpDebugChannel->Update();
    gpJobQueue->AddJobToThread(cUpdateThreadType, &ParticleSystemJob, nullptr, nullptr);
}

void KZGameManager::ParticleSystemJob(void* /*unused*/, void* /*unused*/) {
    gpParticleSystem->Update(std::max(gFrameDeltaTime, cShortestUpdate),
                             !gpCheatManager->IsCheatOn(KZCheat::DontUpdateParticles),
                             !gpCheatManager->IsCheatOn(KZCheat::DontRenderParticles));
}

// The End Frame job. No other job runs at the same time, so it can delete objects and swap buffers.

void KZGameManager::EndFrameJob(void* manager, void* /*unused*/) {
    KZFrameJobScope scope(KZFrameJob::EndFrame);
    static_cast<KZGameManager*>(manager)->EndFrame();
}

void KZGameManager::EndFrame() {
    gRenderBufferIndex ^= 1;
    if (mCurrentMode)
        mCurrentMode.load()->EndFrame();
    gpDebugChannel->EndFrame();
    gpObjectManager->ProcessDeleteList(false);
    gpAssetManager->StartPendingReloads();
    gpAssetManager->UnloadUnusedAssets(true);
    gpGraphicsManager->EndFrameUpdate();
    gpObjectManager->ProcessPendingComponentAdds();
    gpParticleSystem->UpdateEffectList();
    if (gpJobProfiler->IsShown())
        KZDrawJobGraph(*gpJobProfiler);
    gpJobProfiler->EndFrame();
    gpMemoryProfiler->Draw();
    UpdateFrameTime();
    gpInputRecorder->Update();
    ApplyPendingMode();
    ++gFrameCounter;
    gpJobQueue->AddJobToThread(cUpdateThreadType, &UpdateJob, this, nullptr);
    gpGraphicsManager->QueueRenderJobs();
}

void KZGameManager::UpdateFrameTime() {
    mSecondsSinceStart = mTimer.GetSeconds();
    const f32 lap = static_cast<f32>(mTimer.Lap());
    if (gpInputRecorder->IsPlayingBack()) {
        gGameTime = gpInputRecorder->GetGameTime();
        gFrameDeltaTime = gpInputRecorder->GetFrameDeltaTime();
        return;
    }
    if (mFixedFrameTime > 0.0f) {
        gGameTime = static_cast<f64>(gFrameCounter) * mFixedFrameTime;
        gFrameDeltaTime = mFixedFrameTime;
        return;
    }
    gGameTime = mSecondsSinceStart.load();
    gFrameDeltaTime = std::min(lap * mTimeRate, cLongestFrame);
}

f64 KZGameManager::GetGameTime() const {
    if (mFixedFrameTime > 0.0f)
        return gGameTime;
    const f64 seconds = mTimer.GetSeconds();
    return gpInputRecorder->IsPlayingBack() ? gGameTime + seconds - mSecondsSinceStart : seconds;
}

KZString KZGameManager::GetFrameRateText() const {
    const f32 frameRate = gFrameDeltaTime > 0.0001f ? 1.0f / gFrameDeltaTime : 0.0f;
    return KZFormat("%3.0f (%3.0f)", frameRate, mSmoothedFrameRate);
}

void KZGameManager::PostWindowActivated(bool active) {
    KZPost<MessageType::WindowActivated>(GetHandle(), cSubscribers, active);
}

void KZGameManager::PostWindowResized(u32 width, u32 height) {
    KZPost<MessageType::WindowResized>(GetHandle(), cSubscribers, width, height);
}

// Modes.

void KZGameManager::SetPendingMode(KZApplicationModeId id) {
    const u32 index = static_cast<u32>(id);
    if (!KZ_ASSERT(index < cNumApplicationModes, "Tried to go to an unimplemented mode ( %u )!", index))
        return;
    mModeId = id;
    mPendingMode = mModes[index];
}

void KZGameManager::ApplyPendingMode() {
    // Behind a film, the menu would play its music and take keys that are meant for the film.
    if (gpVideoPlayer->IsPlaying())
        return;
    KZApplicationMode* mode = std::exchange(mPendingMode, nullptr);
    if (!mode || mode == mCurrentMode)
        return;
    gpDeviceManager->Reset();
    if (mCurrentMode)
        mCurrentMode.load()->Deactivate();
    mCurrentMode = mode;
    mode->Activate();
}

// Messages.

void KZGameManager::HandleMessage(KZMessage* message) {
    switch (message->mType) {
        case MessageType::QuitApplication:
            RequestQuit();
            message->SetHandled();
            break;
        case MessageType::RestartApplication: // The game cannot restart itself. The request ends here.
            message->SetHandled();
            break;
        case MessageType::EnginePause:
            // This restores the game time, so later handlers in the frame that ends a pause see the time at
            // which the pause began.
            if (const auto* data = KZRead<MessageType::EnginePause>(message)) {
                if (std::get<0>(*data))
                    mPausedGameTime = gGameTime;
                else
                    gGameTime = mPausedGameTime;
            }
            break;
        case MessageType::SetApplicationMode:
            if (const auto* data = KZRead<MessageType::SetApplicationMode>(message))
                SetPendingMode(static_cast<KZApplicationModeId>(*data));
            break;
        case MessageType::ResizeWindow:
            if (const auto* data = KZRead<MessageType::ResizeWindow>(message)) {
                mWindow->RequestSize(
                    {static_cast<i32>(std::get<0>(*data)), static_cast<i32>(std::get<1>(*data))});
                PostWindowResized(std::get<0>(*data), std::get<1>(*data));
            }
            break;
        default:
            break;
    }
    if (!message->IsHandled())
        KZManager::HandleMessage(message);
}
