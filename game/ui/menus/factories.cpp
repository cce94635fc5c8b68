#include "game/ui/components/minileaderboard.h"
#include "game/ui/menus/leaderboard.h"
#include "game/ui/menus/mainmenu.h"
#include "game/ui/menus/missionmenus.h"
#include "game/ui/menus/missionsummary.h"
#include "game/ui/menus/shellscreens.h"
#include "game/ui/menus/zelsurveyui.h"

void InstallMenuFactories() {
    KZClassTypes::InstallFactories<ShellBackground, MainMenu, ChapterSelect, MissionSelect, MissionMode,
                                   MissionLoadout, MissionSummary, MiniLeaderboard, Leaderboard, Credits,
                                   HowToPlay, OptionsControls, OptionsSettings, ReportABug, TowerEncyclopedia,
                                   AlienEncyclopedia, Achievements, MultiplayerPreferences, ZelSurveyUI>();
}
