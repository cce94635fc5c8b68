#pragma once

// The screens that both the main menu and the pause screen lead to, by the callback that opens each.

#include "game/ui/gameui.h"

struct SideScreen {
    const char* mCallback;
    bool (GameUI::*mOpen)(bool);
};

inline constexpr SideScreen cSideScreens[] = {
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

inline void ShowComingSoon() {
    gpGameUI->OpenMessageBox("COMING SOON", "This feature is not yet implemented.", {"$BACK"});
}
