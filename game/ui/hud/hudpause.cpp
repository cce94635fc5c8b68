#include "game/ui/hud/hudpause.h"

#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kznetworkmanager.h"
#include "game/ui/gameui.h"

namespace {

constexpr i32 cYesButton = 0;
constexpr i32 cFirstCheckpoint = -1;

constexpr std::pair<const char*, bool (GameUI::*)(bool)> cScreens[] = {
    {"OnPressedLeaderboards", &GameUI::OpenLeaderboard},
    {"OnPressedAchievements", &GameUI::OpenAchievements},
    {"OnPressedControls", &GameUI::OpenOptionsControls},
    {"OnPressedSettings", &GameUI::OpenOptionsSettings},
    {"OnPressedHowToPlay", &GameUI::OpenHowToPlay},
    {"OnPressedTowerEncyclopedia", &GameUI::OpenTowerEncyclopedia},
    {"OnPressedAlienEncyclopedia", &GameUI::OpenAlienEncyclopedia},
    {"OnPressedCredits", &GameUI::OpenCredits},
    {"OnPressedReportABug", &GameUI::OpenReportABug},
};

void LeaveNetworkGame() {
    KZNetworkGame* game = gpNetworkManager ? gpNetworkManager->GetNetworkGame() : nullptr;
    if (!game || game->GetNumConnections() == 0)
        return;
    game->Reset();
    game->Clear(false);
}

} // namespace

void HudPause::RegisterCallbacks(const KZSceneParams& params) {
    VLUISceneScaleform::RegisterCallbacks(params);
    RegisterCallback("OnPressedResume", &HudPause::OnPressedResume);
    RegisterCallback("OnPressedRestart", [this] { Confirm(Action::Restart, "RESTART"); });
    RegisterCallback("OnPressedExitToChapter", [this] { Confirm(Action::ExitToChapter, "EXITTOCHAPTER"); });
    RegisterCallback("OnPressedExitToMainMenu", [this] { Confirm(Action::ExitToMainMenu, "EXITTOMAINMENU"); });
    RegisterCallback("OnPressedExitToDesktop", [this] { Confirm(Action::ExitToDesktop, "EXITGAME"); });
    RegisterCallback("OnPressedWorkshop", [] {
        gpGameUI->OpenMessageBox("COMING SOON", "This feature is not yet implemented.", {"$BACK"});
    });
    for (const auto& screen : cScreens)
        RegisterCallback(screen.first, [open = screen.second] { (gpGameUI->*open)(true); });
    PushCursor();
}

void HudPause::OnPressedResume() {
    mPendingAction = Action::Resume;
    InvokeClose();
}

bool HudPause::OnBackPressed() {
    OnPressedResume();
    return true;
}

// The button that opened the screen also closes it.
bool HudPause::HandleButton(u32 inputCode, bool isPressed) {
    if (isPressed && IsActive() && gpInputBindingTable->IsButtonInBinding(inputCode, KZBindingId::Pause))
        return OnBackPressed();
    return VLUISceneScaleform::HandleButton(inputCode, isPressed);
}

void HudPause::Confirm(Action action, const char* subject) {
    mPendingAction = action;
    gpGameUI->OpenMessageBox(KZFormat("$CONFIRM_%s_TITLE", subject), KZFormat("$CONFIRM_%s_MESSAGE", subject),
                             {"$YES", "$NO"}, -1, GetHandle());
}

void HudPause::HandleMessage(KZMessage* message) {
    if (const i32* button = KZRead<MessageType::MessageBoxButtonPressed>(message)) {
        if (*button == cYesButton)
            InvokeClose();
        else
            mPendingAction = Action::Resume;
    }
    if (!message->IsHandled())
        VLUISceneScaleform::HandleMessage(message);
}

void HudPause::OnCloseComplete() {
    VLUISceneScaleform::OnCloseComplete();
    gpGameUI->ShowPause(false);
    gpGameManager->RequestEnginePause(false, true, false);

    const KZApplicationMode* mode = gpGameManager->GetCurrentMode();
    if (mode && mPendingAction == Action::Restart)
        KZPost<MessageType::CheckpointBack>(GetHandle(), mode->GetHandle(), cFirstCheckpoint, false);
    if (mPendingAction < Action::ExitToChapter)
        return;
    if (mode && !IsMultiplayerGame())
        KZPost<MessageType::ResumeSave>(GetHandle(), mode->GetHandle());
    if (mPendingAction == Action::ExitToDesktop)
        return KZPost<MessageType::QuitApplication>(GetHandle(), cGameManagerHandle);

    GameUI::SetOpenMainMenuOnMenuStart(mPendingAction == Action::ExitToMainMenu);
    KZPost<MessageType::SetApplicationMode>(GetHandle(), cGameManagerHandle,
                                            static_cast<i32>(KZApplicationModeId::Menu));
    LeaveNetworkGame();
    if (mPendingAction == Action::ExitToChapter)
        gpGameUI->OpenMissionSelect(true, gpGameUI->GetSelectedCampaignId(), gpGameUI->GetSelectedChapterId());
}
