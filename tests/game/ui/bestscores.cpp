/*
 * Drives the running game through its own menus and checks what they tell about scores. Each test
 * hands over a coroutine that picks a menu entry, waits until the awaited screen or text is there,
 * and then reads the shown texts. The scores come from a lost mission in the first test and
 * straight from the database in the second, while the third starts and stops its own server to see
 * both silence and an empty board.
 */
#include "engine/online/kzonlinefeature.h"
#include "engine/online/kzonlinemanager.h"
#include "host/online/client.h"
#include "tests/game/ui/screens.h"
#include "tests/host/online/testserver.h"

using testing::HasSubstr;

namespace {

TEST(BestScores, TellThatAMissionWasLostAndOnWhichDifficulty) {
    PlayWithoutWarnings([]() -> GameScript {
        co_await StartMission(cLandfall);
        Build("gun", 0);
        // The one thing built must not be enough to win, yet the run must earn points: the checks
        // below need both a defeat and a score above zero.
        co_await Within(900, "the defeat", [] { return gpGameUI->GetMissionSummary() != nullptr; });
        EXPECT_GT(GetStat(KZStat::Score), 0.0f);
        co_await UntilShown("MissionSummary");
        co_await Choose(Device::Keys, "$EXIT");
        co_await UntilShown("MainMenu");
        // Fetches the texts anew on each call, so a wait can poll it while the screen changes.
        const auto shows = [](const char* text) { return GetShownTexts().find(text) != std::string::npos; };
        co_await Within(10, "the score", [&] { return shows("Normal, lost"); });
        co_await CheckScreen("LostScore");
        // The player's own score is marked.
        const KZFlashValue marked = RunInMovie(
            "return num(findScene('MainMenu').MainMenuContainer.MiniLeaderboardInstance.table.highlighted);");
        EXPECT_EQ(marked.GetNumber(), 0.0);
        EXPECT_FALSE(shows("No score on"));

        // The mod of the last mission has been removed.
        EXPECT_TRUE(shows("Best scores"));
        // Hands the table a made-up answer directly, so its effect on the heading can be checked
        // at once.
        RunInMovie(R"(
            findScene('MainMenu').MainMenuContainer.MiniLeaderboardInstance.OnLeaderboardEntriesReceived({message: '',
                mapname: '', mapmode: '', maptype: '', difficulty: 'normal',
                entries: [{rank: 1, user: 'Somebody', score: '7', diff: 'normal'}]});)");
        EXPECT_FALSE(shows("Best scores"));

        // The only score was made on normal, so choosing easy first leads to a difficulty without
        // one.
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

TEST(BestScores, ListEqualScoresByRank) {
    PlayWithoutWarnings([]() -> GameScript {
        constexpr u64 cFriend = 7;
        host::online::Client& client = *KZGetOnlineClient();
        client.GetProfile().AddFriend({cFriend, "Ada"});
        const auto database = host::online::Database::Open(
            std::filesystem::path(std::getenv("XDG_DATA_HOME")) / "vorlune2/online.db",
            [](const std::string& problem) { ADD_FAILURE() << problem; });
        host::online::Store store(database.get(), "");
        store.Answer(cFriend, host::online::SetUserName{"Ada"});
        const std::string board = "Landfall_story_normal";
        // The friend goes first with the same 500 points, so the tie must give Ada rank 1 and the
        // player rank 2.
        for (const u64 user : {cFriend, client.GetUser().id})
            store.Answer(user, host::online::UploadScore{board, 500, true, ""});

        co_await Until([] { return !gpOnlineManager->GetCurrentUser()->GetFriends().empty(); });
        gpGameUI->OpenMainMenu(true);
        co_await UntilShown("MainMenu");
        co_await Choose(Device::Keys, "$MENU_PLAY");
        co_await UntilShown("MissionSelect");
        co_await Choose(Device::Keys, "$MISSION_LANDFALL");
        co_await UntilShown("MissionMode");
        co_await Within(10, "the scores", [] { return GetShownTexts().find("Ada") != std::string::npos; });
        // The line breaks around the numbers make each rank a whole line, so 11 cannot pass for 1.
        EXPECT_THAT(GetShownTexts(), testing::ContainsRegex("\n1\nAda\n(.*\n)*2\n"));
    });
}

TEST(BestScores, TellThatTheServerIsSilentUntilItIsBack) {
    const TemporaryPlayerFolder player;
    const TemporaryFolder folder;
    std::optional<TestServer> server(std::in_place, folder / "server");
    // Kept because the server is gone when the script needs the port again.
    const u16 port = server->GetPort();
    WriteFile(player.GetPath() / "vorlune2/server.txt", server->GetAddress());
    server.reset();
    // The coroutine reaches its captures through this lambda, and they refer to the locals above,
    // so all must live until the game has ended.
    const auto script = [&]() -> GameScript {
        gpGameUI->OpenLeaderboard(true);
        co_await UntilShown("MessageBox"); // It tells once that new scores will reach the server later.
        co_await Choose(Device::Keys, "$OK");
        co_await UntilGone("MessageBox");
        EXPECT_THAT(GetShownTexts(), HasSubstr("The server does not answer."));
        EXPECT_THAT(GetShownTexts(), testing::Not(HasSubstr("Nobody is on this leaderboard yet.")));
        co_await CheckScreen("SilentServer");
        // The same port keeps the address in the player's file valid.
        server.emplace(folder / "server", port);
        co_await Until([] { return GetShownTexts().find("Nobody is on") != std::string::npos; });
        server.reset(); // It has used the game's memory.
    };
    EXPECT_EQ(RunGame({}, script), 0);
}

} // namespace
