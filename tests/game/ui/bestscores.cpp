#include "tests/game/ui/screens.h"

namespace {

TEST(BestScores, TellThatAMissionWasLost) {
    PlayWithoutWarnings([]() -> GameScript {
        co_await StartMission(cLandfall);
        Build("gun", 0);
        co_await Within(900, "the defeat", [] { return gpGameUI->GetMissionSummary() != nullptr; });
        EXPECT_GT(GetStat(KZStat::Score), 0.0f);
        co_await UntilShown("MissionSummary");
        co_await Choose(Device::Keys, "$EXIT");
        co_await UntilShown("MainMenu");
        co_await Within(10, "the score",
                        [] { return GetShownTexts().find("Normal, lost") != std::string::npos; });
        co_await CheckScreen("LostScore");
    });
}

} // namespace
