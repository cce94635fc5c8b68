#include "game/gameplaymode/menumode.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/progress/itemsystem.h"
#include "game/gameplaymode/musiccue.h"
#include "game/ui/gameui.h"

void MenuMode::Activate() {
    KZApplicationMode::Activate();
    PlayMusic(MusicCue::Menu);
    mOpenMenuPending =
        std::exchange(gOpenMainMenuOnMenuStart, gpCommandLineArgs->IsSpecified(KZOption::KioskMode));
    mSettingsAsset = AddRequiredAsset(gGlobalSettingsPath);
    StartLoad();
}

void MenuMode::Deactivate() {
    KZApplicationMode::Deactivate();
    if (const KZAsset* settings = std::exchange(mSettingsAsset, nullptr))
        gpAssetManager->ReleaseAsset(settings->GetRadId());
}

void MenuMode::Update(f32 deltaTime) {
    KZApplicationMode::Update(deltaTime);
    if (mOpenMenuPending && gpGameManager->IsLoaded() && gpGameUI && gpGameUI->IsLoaded())
        mOpenMenuPending = !StartKioskMission() && !gpGameUI->OpenMainMenu(true);
}

bool MenuMode::StartKioskMission() {
    if (!gpCommandLineArgs->IsSpecified(KZOption::KioskMode))
        return false;
    gItemSystem->DeactivateAllItems();
    gItemSystem->ClearActiveCommanders();
    const KZString mission = gpCommandLineArgs->GetParameter(KZOption::Mission);
    if (mission.IsEmpty()) {
        KZLogPrintf(KZLogCategory::MissionSystem, KZLogLevel::Error,
                    "Empty mission asset specified for the \"-mission\" command line option.");
        return false;
    }
    gpGameUI->ShowHud(false);
    gpGameUI->CloseAllShellUI();
    KZPostDelayed<MessageType::RequestLoadMissionAsset>(cNextUpdate, GetHandle(), cSubscribers, mission);
    KZPostDelayed<MessageType::SetApplicationMode>(cNextUpdate, GetHandle(), cGameManagerHandle,
                                                   static_cast<i32>(KZApplicationModeId::Gameplay));
    return true;
}
