// The game manager's frame: the window's loop on the main thread, and the two jobs that are the game.

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzframejob.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzmain.h"
#include "engine/core/kzplaceholders.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/messages/kzmessagemanager.h"
#include "engine/networking/kznetworkmanager.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/debug/kzdebugchannel.h"
#include "engine/utilities/debug/kzinputrecorder.h"
#include "engine/utilities/debug/kzjobprofiler.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/debug/kzmemoryprofiler.h"
#include "host/window/messagebox.h"
#include "host/window/window.h"

#include <cmath>

std::atomic<f64> gGameTime = 0.0;
f32 gFrameDeltaTime = 0.0f;
f32 gTimeScale = 1.0f;
std::atomic<u32> gFrameCounter = 0;
u8 gRenderBufferIndex = 0;

namespace {

constexpr f32 cFixedStep = 0.03f;
constexpr f32 cShortestUpdate = 0.001f;
constexpr f32 cLongestFrame = 1.0f;
constexpr u32 cTurnMilliseconds = 10;

} // namespace

// The window's loop.

bool KZGameManager::RunMainLoop() {
    host::window::BeginService();
    gpJobQueue->Start(&EndFrameJob, this, nullptr);
    while (!mIsQuitRequested || !mMayQuit) {
        host::window::Message message;
        while (mWindow->NextMessage(&message))
            MainWindowProc(message);
        gpDeviceManager->PollDevices();
        if (KZApplicationMode* mode = mCurrentMode)
            mode->MainThreadUpdate();
        mWindow->Wait(cTurnMilliseconds);
    }
    host::window::EndService();

    if (mFatalError == KZFatalError::None)
        return true;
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
        FixedUpdate(cFixedStep);
    }
    Update(gFrameDeltaTime);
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
    gpMessageManager->PostMessageData(
        GetHandle(), cSubscribers, MessageType::EnginePause,
        gpMessageManager->CreateMessageData<bool, bool, bool>(MessageType::EnginePause, mAppliedPause,
                                                              mPauseOptions[0], mPauseOptions[1]));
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
}

// The End Frame job. Nothing runs beside it: here objects die and things change hands.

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
    gpJobProfiler->Draw();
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
    gGameTime = mSecondsSinceStart.load();
    gFrameDeltaTime = std::min(lap * mTimeRate, cLongestFrame);
}

f64 KZGameManager::GetGameTime() const {
    const f64 seconds = mTimer.GetSeconds();
    return gpInputRecorder->IsPlayingBack() ? gGameTime + seconds - mSecondsSinceStart : seconds;
}

KZString KZGameManager::GetFrameRateText() const {
    const f32 frameRate = gFrameDeltaTime > 0.0001f ? 1.0f / gFrameDeltaTime : 0.0f;
    return KZFormat("%3.0f (%3.0f)", frameRate, mSmoothedFrameRate);
}

void KZGameManager::PostWindowActivated(bool active) {
    gpMessageManager->PostMessageData(
        GetHandle(), cSubscribers, MessageType::WindowActivated,
        gpMessageManager->CreateMessageData<bool>(MessageType::WindowActivated, active));
}

void KZGameManager::PostWindowResized(u32 width, u32 height) {
    gpMessageManager->PostMessageData(
        GetHandle(), cSubscribers, MessageType::WindowResized,
        gpMessageManager->CreateMessageData<u32, u32>(MessageType::WindowResized, width, height));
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
        case MessageType::EnginePause:
            // Whoever hears of the end of a pause after this finds the time of its beginning, until the frame ends.
            if (auto* data = message->GetData<bool, bool, bool>()) {
                if (data->Value<0>())
                    mPausedGameTime = gGameTime;
                else
                    gGameTime = mPausedGameTime;
            }
            break;
        case MessageType::SetApplicationMode:
            if (auto* data = message->GetData<i32>())
                SetPendingMode(static_cast<KZApplicationModeId>(data->Value()));
            break;
        case MessageType::ResizeWindow:
            if (auto* data = message->GetData<u32, u32>()) {
                mWindow->RequestSize(
                    {static_cast<i32>(data->Value<0>()), static_cast<i32>(data->Value<1>())});
                PostWindowResized(data->Value<0>(), data->Value<1>());
            }
            break;
        default:
            break;
    }
    if (!message->IsHandled())
        KZManager::HandleMessage(message);
}
