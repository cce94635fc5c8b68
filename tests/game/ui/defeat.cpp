#include "game/core/mobs/mobsystem.h"
#include "game/core/powercores/powercore.h"
#include "game/core/powercores/powercoresystem.h"
#include "tests/game/ui/screens.h"

using testing::HasSubstr;

namespace {

bool Shows(const char* text) {
    return GetShownTexts().find(text) != std::string::npos;
}

GameScript StartWave(u32 wave) {
    const CheckpointStore& checkpoints = GetGameplayMode().GetCheckpoints();
    const u32 count = checkpoints.GetCount();
    KZPost<MessageType::MobWave>(cNoHandle, cSubscribers, wave);
    co_await Until([&] { return checkpoints.GetCount() > count; });
}

void LoseAllCores() {
    for (PowerCore* core : KZArray<KZSafePtr<PowerCore>>(gPowerCoreSystem->GetCores())) {
        core->SetHeldBy(gMobSystem->GetMobs()[0]);
        core->ReachedExit();
    }
}

Until UntilDefeatShows() {
    return Within(5, "the hint", [] { return Shows("The last core is lost. Press"); });
}

// Goes on until everything is stolen, and then until two further waves have begun. One core drifts home by then.
GameScript StealAllCores() {
    SpawnMob("drifter", 1.0f);
    co_await Within(5, "the thief", [] { return !gMobSystem->GetMobs().empty(); });
    for (PowerCore* core : KZArray<KZSafePtr<PowerCore>>(gPowerCoreSystem->GetCores()))
        core->SetHeldBy(gMobSystem->GetMobs()[0]);
    co_await Within(5, "the theft", [] { return Shows("0 home  12 away"); });
    co_await StartWave(2);
    gPowerCoreSystem->GetCores()[0]->Drop();
    co_await Frames(3); // until the figures know of it
    co_await StartWave(3);
}

TEST(Defeat, CanBeUndoneAndLeavesASavedGame) {
    PlayWithoutWarnings([]() -> GameScript {
        u32 numEnds = 0;
        const MessageListener listener({MessageType::MissionEnded}, [&](const KZMessage*) { ++numEnds; });
        const CheckpointStore& checkpoints = GetGameplayMode().GetCheckpoints();
        co_await StartMission(cLandfall);
        Build("gun", 0);
        co_await Until([&] { return !checkpoints.IsEmpty(); });
        co_await StartWave(1);
        const u32 lastGoodWave = checkpoints.GetCount();
        co_await StealAllCores();
        const u32 lastWave = checkpoints.GetCount();

        // The player can still go back up to the last moment, although a cover opens first.
        u32 frame = gFrameCounter; // The mission's clock stands still now.
        const auto getSeconds = [&] { return static_cast<f32>(gFrameCounter - frame) * cFrameTime; };
        LoseAllCores();
        co_await UntilDefeatShows();
        gpGameUI->ShowBuildUI(true, 1, FindPad(GetGoodPlace(1))->GetHandle(), GetSessionMissionSystem());
        co_await UntilShown("HudTowerBuildPanel");
        co_await CheckScreen("LastCoreLost");
        gpGameUI->ShowBuildUI(false, 1, cNoHandle, nullptr);
        co_await Until([&] { return getSeconds() > 4.90f; });
        co_await Press(Keyboard_BACK);
        co_await UntilShown("CheckpointLoad");
        EXPECT_FALSE(Shows("The last core"));
        co_await UntilGone("CheckpointLoad");
        co_await Frames(200);
        EXPECT_EQ(checkpoints.GetCount(), lastWave);
        EXPECT_EQ(numEnds, 0u);

        LoseAllCores();
        frame = gFrameCounter;
        co_await Until([&] { return numEnds > 0; });
        EXPECT_NEAR(getSeconds(), 5.0f, 0.2f);
        EXPECT_EQ(GetGameplayMode().GetWinners(), 0u);
        co_await UntilShown("MissionSummary");
        co_await CheckScreen("DefeatLeavesASavedGame");
        EXPECT_TRUE(Shows("choose the mission again"));
        co_await Choose(Device::Keys, "$EXIT");
        co_await Until([] { return !gpGameSession; });

        // The saved game begins where cores were at home, also for a player who leaves before the defeat is announced.
        MissionChoice resumed = cLandfall;
        resumed.mResume = true;
        for (const bool isLostAgain : {true, false}) {
            RequestMission(resumed);
            co_await UntilShown("MissionLoad");
            co_await Until([] { return Shows("Press any key"); });
            co_await Frames(300); // Nothing happens behind the loading screen.
            co_await Press(Keyboard_SPACE);
            co_await UntilGone("MissionLoad");
            co_await Within(5, "the cores", [] { return Shows("12 home\n"); });
            EXPECT_EQ(checkpoints.GetCount(), lastGoodWave);
            EXPECT_EQ(numEnds, 1u);
            if (!isLostAgain)
                break;
            co_await StealAllCores();
            LoseAllCores();
            co_await UntilDefeatShows();
            co_await LeaveMission();
        }
    });
}

} // namespace
