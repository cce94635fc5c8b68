/*
 * Checks the score system, and the leaderboards that publish its results, against sums worked out
 * by hand. The fixture writes settings and statistics, gives the mission to a new score system and
 * reports kills as messages. The tests move time on themselves through Update, so a message has to
 * be posted before the update that should see it. The last test ends missions with chosen scores
 * and reads back what reached the boards.
 */
#include "engine/messages/kzmobpayloads.h"
#include "engine/online/kzuserstorage.h"
#include "game/core/progress/gameleaderboards.h"
#include "game/core/progress/scoresystem.h"
#include "tests/game/core/missions/missionworld.h"

using enum MessageType;

namespace {

class Score : public MissionWorld {
protected:
    // Of ten cores, six are in the housing, three are loose and one is lost.
    ScoreSystem* Begin(ScoreSettingsOverride formula) {
        // The settings belong to the mission's description, so StartMission must come first. The
        // mountain climber has its own fields for cores and interest, which get the same values.
        ScoreSystemSettings& settings = *mMission->GetMissionDescription()->GetScoreSettings();
        settings.mScoreSettingsOverride = formula;
        settings.mTickUpdateSpeed = 1.0f;
        settings.mResourceGrowthOffset = 5;
        settings.mResourceGrowthSlope = 2.0f;
        // With a step of 3, wave 7 counts as 2 steps, so a tick brings 5 + 2 * 2 = 9 resources.
        // With 0 the income stays at the offset of 5.
        settings.mWaveStep = formula == ScoreSettingsOverride::None ? 3 : 0;
        settings.mHousingCoreValueConstant = settings.mMountainClimber.mHousingCoreValueConstant = 2.0f;
        settings.mLooseCoreValueConstant = settings.mMountainClimber.mLooseCoreValueConstant = 1.0f;
        settings.mInterestRate = settings.mMountainClimber.mInterestMultiplier = 0.5f;
        settings.mMountainClimber.mScoreMultiplier = 3.0f;
        for (const auto& [stat, value] : {std::pair(KZStat::NumPowerCoresStarting, 10.0f),
                                          {KZStat::NumPowerCoresInHousing, 6.0f},
                                          {KZStat::NumPowerCoresLost, 1.0f},
                                          {KZStat::Resources, 91.0f}})
            gpStatsManager->SetStatValue(1, stat, value);
        auto* score = Create<ScoreSystem>();
        score->SetMissionSystem(mMission);
        return score;
    }

    static void Kill(u32 player, f32 reward) {
        auto* died = Make<KZMessageData_MobDied>(&KZMessageData_MobDied::mPlayerId, player);
        died->mReward = reward;
        // Only the mountain climber's formula counts these 2 points; the other one pays the bare
        // reward.
        died->mRemainingPeriodicSubSpawnScore = 2.0f;
        KZPost<MobDied>(cNoHandle, cSubscribers, died);
    }

    static std::pair<f32, f32> GetResourcesAndScore() {
        return {GetStat(1, KZStat::Resources), GetStat(1, KZStat::Score)};
    }
};

} // namespace

TEST_F(Score, TicksPayForCoresInterestAndKills) {
    StartMission();
    Run([&] {
        ScoreSystem* score = Begin(ScoreSettingsOverride::None);
        KZPost<MobWave>(cNoHandle, cSubscribers, 7u);
        for (const u32 player : {0, 1, 2, 3})
            Kill(player, 1000.0f);
        // This part of a tick and the unpaid kill must survive the restore, because the 0.25 after
        // the wait completes the second.
        score->Update(0.75f);
        KZPost<WaitForTowerBuildState>(cNoHandle, cSubscribers, true);
        score = Restore(score);
        score->SetMissionSystem(mMission);
        // Time spent waiting for a tower brings no tick and is not saved up for later.
        score->Update(5.0f);
        EXPECT_EQ(GetResourcesAndScore(), std::pair(91.0f, 0.0f));

        KZPost<WaitForTowerBuildState>(cNoHandle, cSubscribers, false);
        score->Update(0.25f);
        // Interest is taken after the income: 91 + 9 = 100, and half of that is 50. The kills of
        // the other three players must not show up here.
        EXPECT_EQ(GetResourcesAndScore(), std::pair(100.0f, (6 * 2 + 3) * 7 + 50 + 1000.0f));
        EXPECT_EQ(score->GetScoreNetworkObject().mPlayer1Score, 1155.0f);

        // A long step still gives one tick, and the kill is not paid again.
        KZPost<AwardBonus>(cNoHandle, cSubscribers, 11u, ~0u);
        score->Update(2.5f);
        // The bonus of 11 joins the income of 9 and raises the score only through the interest,
        // 0.5 * 120 = 60.
        EXPECT_EQ(GetResourcesAndScore(), std::pair(120.0f, 1155.0f + 105 + 60));

        Kill(1, 30.0f);
        score->BankKills(); // at the end of the mission
        EXPECT_EQ(GetResourcesAndScore(), std::pair(120.0f, 1155.0f + 105 + 60 + 30));
    });
}

TEST_F(Score, TheMountainClimberOnlyPaysForKills) {
    // Waves count whether or not the script itself brings their mobs.
    mMakeScript = []() -> std::vector<MissionScriptEvent*> {
        return {KZCreate<WaveMissionEvent>(), MakeTrigger("ambush"), KZCreate<WaveMissionEvent>()};
    };
    StartMission();
    Run([&] {
        ScoreSystem* score = Begin(ScoreSettingsOverride::MountainClimber);
        Kill(1, 8.0f);
        score->Update(1.0f);
        // Here the interest uses the balance before the income of 5: 15 * 91 * 0.5 + 1 = 683.5,
        // times 3 * 10 for the kill.
        EXPECT_EQ(GetResourcesAndScore(), std::pair(96.0f, 3 * (8 + 2) * (15 * 91 * 0.5f + 1)));

        // The income ends when the last wave begins.
        for (const auto& [wave, resources] : {std::pair(1u, 101.0f), {2u, 101.0f}}) {
            KZPost<MobWave>(cNoHandle, cSubscribers, wave);
            score->Update(1.0f);
            EXPECT_EQ(GetResourcesAndScore().first, resources) << wave;
        }
    });
}

TEST_F(Score, HighScoresAreUploadedWithTheirStatisticsAndWinsAreCounted) {
    StartMission();
    KZLeaderboards* boards = gpOnlineManager->GetLeaderboards();
    GameLeaderboards* game = nullptr;
    int answers = 0;
    RuntimeHandle requester = cNoHandle;
    Run([&] {
        game = Create<GameLeaderboards>();
        requester = Listen({}, [&](KZMessage*) { ++answers; });
    });
    // Requests are answered in order, and after the uploads before them.
    const auto readOwnEntry = [&](const char* board) {
        Await([] { return !gpOnlineManager->GetUserStorage()->IsCloudSyncInProgress(); });
        Run([&] { boards->RequestEntriesAroundUser(board, "MissionTemplate", 0, 0, requester); });
        // The count is captured when the condition is made, so answers to earlier requests cannot
        // end the wait.
        Await([&, before = answers] { return answers > before; });
        return boards->FindLeaderboard(board)->GetOwnEntry();
    };
    const auto play = [&](f32 score, bool won) {
        Run([&] { game->FindOrCreateLeaderboard(1, mMission); });
        readOwnEntry("Test_story_normal");
        Run([&] {
            gpStatsManager->SetStatValue(1, KZStat::Score, score);
            game->OnMissionEnded(1, won);
        });
        return readOwnEntry("Test_story_normal");
    };

    Run([] {
        // The samples start at -49 to show that a negative score is stored as 0.
        for (int second = 0; second < 120; ++second)
            gpStatsManager->AppendStatArrayValue(1, KZStat::ScoreOverTime,
                                                 49.0f * static_cast<f32>(second - 1));
    });
    const KZLeaderboardEntry first = play(5000.9f, true);
    EXPECT_EQ(first.mScore, 5000);
    EXPECT_NE(first.mCustomDataHandle, 0u);
    EXPECT_EQ(first.mDetailByteCount, 256u);
    const LeaderboardBlobData details = LeaderboardBlobData::FromEntry(first).value();
    EXPECT_EQ(details.mStats[0], 5000.9f);
    // The 50 stored entries have 49 gaps over 119 seconds. Entry 1 lies at 2.43 seconds, between
    // the samples 49 and 98, which gives 70.
    EXPECT_FLOAT_EQ(details.mScoreTimeInterval, 119.0f / 49.0f);
    EXPECT_EQ(std::tuple(details.mScoreEntries[0], details.mScoreEntries[1], details.mScoreEntries.at(49)),
              std::tuple(0u, 70u, 49u * 118));

    // A score below the best one leaves the entry and its uploaded details alone.
    EXPECT_EQ(play(4000.0f, false).mCustomDataHandle, first.mCustomDataHandle);
    EXPECT_THAT(play(6000.0f, true).mCustomDataHandle,
                testing::Not(testing::AnyOf(0u, first.mCustomDataHandle)));

    // A mission without a leaderboard must not write to the previous mission's.
    Run([&] { mMission->GetMissionDescription()->mChapterId = "chapter_ucc_local"; });
    EXPECT_EQ(play(9000.0f, true).mScore, 6000);
    // Three missions were won, but the one without a leaderboard is not counted.
    EXPECT_EQ(readOwnEntry("SP Wins").mScore, 2);
    EXPECT_EQ(readOwnEntry("SP Losses").mScore, 1);

    // The sign is no digit: six digits after a minus must not get a comma in front of them.
    for (const auto& [digits, text] :
         {std::pair("999", "999"), {"1000", "1,000"}, {"-123456", "-123,456"}, {"1234567", "1,234,567"}})
        EXPECT_EQ(GameLeaderboards::FormatScore(digits), text);
}
