#include "tests/game/ui/screens.h"

namespace {

TEST(BestScores, TellThatAMissionWasLostAndOnWhichDifficulty) {
    PlayWithoutWarnings([]() -> GameScript {
        co_await StartMission(cLandfall);
        Build("gun", 0);
        co_await UntilShown("MessageBox");
        EXPECT_GT(GetStat(KZStat::Score), 0.0f);
        co_await Choose(Device::Keys, "$ACCEPT_DEFEAT");
        co_await UntilShown("MissionSummary");
        co_await Choose(Device::Keys, "$EXIT");
        co_await UntilShown("MainMenu");
        const auto shows = [](const char* text) { return GetShownTexts().find(text) != std::string::npos; };
        co_await Within(10, "the score", [&] { return shows("Normal, lost"); });
        co_await CheckScreen("LostScore");
        EXPECT_FALSE(shows("No score on"));

        // The mod of the last mission has been removed.
        EXPECT_TRUE(shows("Best scores"));
        RunInMovie(R"(
            findScene('MainMenu').MainMenuContainer.MiniLeaderboardInstance.OnLeaderboardEntriesReceived({message: '',
                mapname: '', mapmode: '', maptype: '', difficulty: 'normal',
                entries: [{rank: 1, user: 'Somebody', score: '7', diff: 'normal'}]});)");
        EXPECT_FALSE(shows("Best scores"));

        gpGameUI->mSelections.mDifficultyId = "easy";
        co_await Choose(Device::Keys, "$MENU_PLAY");
        co_await UntilShown("MissionSelect");
        co_await Choose(Device::Keys, "$MISSION_LANDFALL");
        co_await UntilShown("MissionMode");
        co_await Within(10, "the hint",
                        [&] { return shows("No score on Easy yet") && shows("Normal, lost"); });
        co_await CheckScreen("ScoreOfAnotherDifficulty");
    });
}

} // namespace
