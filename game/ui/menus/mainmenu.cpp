#include "game/ui/menus/mainmenu.h"

#include "engine/messages/kzpost.h"
#include "game/ui/menus/sidescreens.h"

void MainMenu::RegisterCallbacks(const KZSceneParams& params) {
    MenuScreen::RegisterCallbacks(params);
    RegisterCallback("OnPressedStory",
                     [this] { OpenCampaign("campaign_beta", gpGameUI->GetSelectedChapterId()); });
    RegisterCallback("OnPressedMultiplayer", &MainMenu::OnPressedMultiplayer, {"withFriend"});
    RegisterCallback("OnPressedUCC", [this] { OpenCampaign("campaign_ucc", ""); });
    for (const char* callback : {"OnPressedStore", "OnPressedWorkshop"}) {
        RegisterCallback(callback, [this] {
            if (IsActive())
                ShowComingSoon();
        });
    }
    for (const SideScreen& screen : cSideScreens) {
        RegisterCallback(screen.mCallback, [this, &screen] {
            if (Leave())
                (gpGameUI->*screen.mOpen)(true);
        });
    }
    RegisterCallback("OnPressedExit", &MainMenu::OnPressedExit);
    AddMiniLeaderboard("MainMenuContainer.MiniLeaderboardInstance");
}

void MainMenu::OpenCampaign(const KZString& campaignId, const KZString& chapterId) {
    if (Leave())
        gpGameUI->OpenMissionSelect(true, campaignId, chapterId);
}

void MainMenu::OnPressedMultiplayer(bool withFriend) {
    if (Leave())
        gpGameUI->OpenMultiplayerJoinQueue(true, withFriend);
}

void MainMenu::OnPressedExit() {
    if (Leave())
        KZPost<MessageType::QuitApplication>(GetHandle(), cGameManagerHandle);
}
