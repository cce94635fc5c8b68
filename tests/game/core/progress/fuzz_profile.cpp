// Gives the running game any bytes as the player's profile. What it accepts can be saved and loaded again, and the
// screens that show it can be opened.

#include "engine/online/kzitems.h"
#include "game/core/progress/userprofile.h"
#include "game/ui/gameui.h"
#include "tests/fuzzing.h"
#include "tests/game/storedfiles.h"
#include "tests/play/backgroundgame.h"

namespace {

bool SerializeProfile(bool isSaving) {
    return gpUserManager->GetUser(0)->mProfile->SerializeProfile(0, isSaving, false);
}

std::string SaveProfile() {
    Require(SerializeProfile(true), "The profile can be saved.");
    return ReadPlayersFile(UserProfile::cFileName);
}

class Profiles : public FuzzTarget {
    // A new player, and one who has an item and has begun a mission.
    std::vector<std::string> MakeSeeds() override {
        std::vector<std::string> seeds;
        mGame.Run([&]() -> GameScript {
            seeds.push_back(SaveProfile());
            const MissionChoice choice = {.mAssetName = "Beta/Landfall.mission", .mItems = {101}};
            gpOnlineManager->GetItems()->AwardInternalItem(choice.mItems[0]);
            co_await StartMission(choice);
            co_await Frames(10);
            co_await LeaveMission();
            seeds.push_back(SaveProfile());
        });
        return seeds;
    }

    bool Run(std::string_view bytes) override {
        bool isAccepted = false;
        mGame.Run([&]() -> GameScript {
            isAccepted = StorePlayersFile(UserProfile::cFileName, bytes) && SerializeProfile(false);
            if (!isAccepted)
                co_return;
            Require(SerializeProfile(true) && SerializeProfile(false), "A saved profile can be loaded.");
            // Screens are slow, so each input gets one of them.
            constexpr bool (GameUI::*cScreens[])(bool) = {&GameUI::OpenMainMenu, &GameUI::OpenMissionMode,
                                                          &GameUI::OpenMissionLoadout,
                                                          &GameUI::OpenAchievements};
            (gpGameUI->*cScreens[std::hash<std::string_view>()(bytes) % std::size(cScreens)])(true);
            co_await Frames(2);
            gpGameUI->CloseAllShellUI();
        });
        return isAccepted;
    }

    BackgroundGame mGame;
};

} // namespace

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<Profiles>();
}
