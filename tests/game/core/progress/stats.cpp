/*
 * Plays short missions through the game statistics and checks the totals and the achievement tasks
 * that read them. A mission runs from OnMissionActivated through samples or built towers to
 * OnMissionEnded, after which the tasks are evaluated. The statistics outlive a mission, so the
 * expected totals of each step build on the steps before it, and the order of the plays matters.
 */
#include "game/core/descriptions/towerdescription.h"
#include "game/core/progress/achievementtasks.h"
#include "game/core/progress/gamestats.h"
#include "game/core/towers/towersystem.h"
#include "tests/game/core/missions/missionworld.h"

using enum MessageType;

namespace {

class Stats : public MissionWorld {
protected:
    // This body runs before the base class is torn down, so the global pointers are cleared while
    // the world still exists. The time scale is reset because Play leaves the last speed in it.
    ~Stats() override {
        gGameStats = nullptr;
        gTowerSystem = nullptr;
        gTimeScale = 1.0f;
    }

    // Plays the script from its start, one second for each of the game speeds. A new wave starts in each second.
    void Play(std::vector<f32> speeds, const char* medal) {
        mMission->LoadMission("test.mission");
        gGameStats->OnMissionActivated();
        KZPost<MessageType::Start>(cNoHandle, mMission->GetHandle());
        for (const f32 speed : speeds) {
            gTimeScale = speed;
            // The mission moves first, since a sample is taken only when its clock has advanced.
            mMission->Update(1.0f);
            gGameStats->FixedUpdate(1.0f);
            gGameStats->FixedUpdate(1.0f); // The mission's clock stands still, so this takes no sample.
        }
        // Only the plays of five seconds load a checkpoint, which is why the last play expects no
        // loads.
        if (speeds.size() > 2)
            KZPost<CheckpointPreLoad>(cNoHandle, cSubscribers, 2);
        if (medal)
            KZPost<MissionWon>(cNoHandle, cSubscribers, medal);
        // Without a medal the mission ends unwon.
        gGameStats->OnMissionEnded();
    }
};

} // namespace

TEST_F(Stats, MissionsAddUpToTotalsThatAchievementsJudge) {
    mMakeScript = [] {
        std::vector<MissionScriptEvent*> events;
        for (int wave = 0; wave < 5; ++wave)
            events.insert(events.end(), {KZCreate<WaveMissionEvent>(), MakeWait(1.0f)});
        return events;
    };
    StartMission();
    Run([&] {
        gGameStats = Create<GameStats>();
        auto* silver = Create<CurrentMissionAchievementTask>();
        silver->mGoalCompletionLevel = MissionCompletionLevel::Silver;
        auto* everSilver = Create<CompletedMissionsCompletedLevelAchievementTask>();
        everSilver->mGoalCompletionLevel = MissionCompletionLevel::Silver;
        everSilver->mGoalMissionCount = 1;
        everSilver->mMissionIds.push_back(
            Make<SelectableMissionID>(&SelectableMissionID::mMissionId, "Test"));
        // The goal of ten waves cannot be met by one mission of five; it needs the sum over
        // several plays.
        auto* tenWaves = Create<CompletedMissionsSurvivedWavesSumAchievementTask>();
        tenWaves->mGoalSurvivedWavesSum = 10;
        tenWaves->mMissionIds.push_back(Make<SelectableMissionID>(&SelectableMissionID::mMissionId, "Test"));

        const auto describe = [&] {
            return std::string(KZFormat(
                "best %g, waves %g, bronze %g, streaks %g %g, loads %g, tasks %d%d%d",
                gGameStats->GetMissionCompletionLevel("Test"),
                gGameStats->GetMissionSurvivedWavesTotal("Test"),
                GetStat(1, KZStat::TotalBronzeMedalsEarnedSP), GetStat(1, KZStat::MaxGameSpeedStreakLength2x),
                GetStat(1, KZStat::MaxGameSpeedStreakLength3x), GetStat(1, KZStat::NumCheckpointLoads),
                silver->Evaluate(), everSilver->Evaluate(), tenWaves->Evaluate()));
        };
        Play({3, 3, 3, 3, 1}, nullptr);
        // Five waves began, but the last was not survived, so 4 count. An unwon mission shows no
        // streak despite four seconds at triple speed.
        EXPECT_EQ(describe(), "best 2, waves 4, bronze 0, streaks 0 0, loads 1, tasks 000");
        Play({3, 1, 2, 3, 3}, "Silver");
        // A win counts all five waves, 4 + 5 = 9. The speeds 2, 3, 3 make a streak of 3 at double
        // speed or more, and 3, 3 one of 2 at triple speed. Silver counts as a bronze medal too.
        EXPECT_EQ(describe(), "best 5, waves 9, bronze 1, streaks 3 2, loads 1, tasks 110");
        // The medal is still there, but it was not won in this play mode.
        silver->mMissionPlayMode = MissionPlayMode::TwoPlayers;
        EXPECT_FALSE(silver->Evaluate());
        // Going back to checkpoint 0 after the win takes back the mission's own medal, while the
        // totals keep it.
        KZPost<CheckpointPreLoad>(cNoHandle, cSubscribers, 0);
        EXPECT_EQ(GetStat(1, KZStat::MissionWon) + GetStat(1, KZStat::SilverMedalEarned), 0.0f);
        // The waves and checkpoint loads of the earlier missions do not count again.
        Play({1, 1}, nullptr);
        // One of two waves was survived, which brings the sum to 10. The task for the current
        // mission fails again; the one for the best result stays met.
        EXPECT_EQ(describe(), "best 5, waves 10, bronze 1, streaks 0 0, loads 0, tasks 011");

        auto* sum = Create<GameStatAchievementTask>();
        // Three games and ten waves add up to 13, and the last two names add nothing.
        sum->mStatNames = {"TotalGamesPlayedSP", "total:mw:Test", "GameStatsFirst", "unknown"};
        // Each goal is held against 13. Operator 2 accepts a difference of 0.0005 but not of
        // 0.002, and 7 answers like 3.
        const struct {
            int mOperator;
            f32 mMetGoal, mMissedGoal;
        } cases[] = {{0, 13.5f, 13}, {1, 13, 12.5f}, {2, 13.0005f, 13.002f},
                     {3, 13, 13.5f}, {4, 12.5f, 13}, {7, 13, 13.5f}};
        for (const auto& test : cases) {
            sum->mCompareOperator = static_cast<CompareOperator>(test.mOperator);
            for (const f32 goal : {test.mMetGoal, test.mMissedGoal}) {
                sum->mGoalValue = goal;
                EXPECT_EQ(sum->Evaluate(), goal == test.mMetGoal) << test.mOperator;
            }
        }
    });
}

TEST_F(Stats, TowerTasksJudgeWhatWasBuilt) {
    Start();
    Run([&] {
        gGameStats = Create<GameStats>();
        gTowerSystem = Create<TowerSystem>();
        for (const auto& [type, level] : {std::pair("gun", 0), {"gun", 1}, {"gun", 2}, {"laser", 0}}) {
            auto* tower = Create<TowerDescription>();
            tower->mTowerTypeName = type;
            tower->mUpgrade = static_cast<u16>(level);
            gTowerSystem->AddDescription(tower, type);
        }
        auto* usage = Create<MissionTowerUsageAchievementTask>();
        // As allowed and required level are both 1, each gun has to be upgraded once and none
        // further. Two guns with one upgrade fail, and so does a gun at level 2.
        usage->mMaxTowerUpgradeAllowed = usage->mMaxTowerUpgradeRequired = 1;
        auto* items = Create<TowerItemsAchievementTask>();
        items->mMissionGoalMinTowersWithItemsApplied = 2;
        for (TowerBaseAchievementTask* task : std::initializer_list<TowerBaseAchievementTask*>{usage, items})
            task->mTowerTypes.push_back(
                Make<AchievementSelectableTowerType>(&AchievementSelectableTowerType::mTowerTypeName, "gun"));

        // Every tower that is built carries an item.
        const struct {
            std::vector<std::string> mBuilt;
            bool mAllowOthers, mUsage, mItems;
        } cases[] = {
            {{"gun:0", "gun:1"}, false, true, false},
            {{"gun:0", "gun:0", "gun:1"}, false, false, true},
            {{"gun:0", "gun:1", "gun:2"}, false, false, false},
            {{"gun:0", "gun:0", "gun:1", "gun:1", "laser:0"}, false, false, false},
            {{"gun:0", "gun:0", "gun:1", "gun:1", "laser:0"}, true, true, true},
            {{"gun:0", "gun:1", "laser:0"}, true, true, false},
        };
        for (const auto& test : cases) {
            gGameStats->OnMissionActivated();
            for (const std::string& tower : test.mBuilt) {
                gpStatsManager->AppendNamedStatArrayValue(1, MakeStatString("tb", tower), 0.0f);
                // An upgrade is the same tower with the same item, so the item is counted only at
                // level 0.
                if (tower.ends_with(":0"))
                    AddToStat(1, MakeStatString("tia", tower.substr(0, tower.size() - 2)), 1.0f);
            }
            gGameStats->OnMissionEnded();
            usage->mAllowOtherTowerTypes = items->mAllowOtherTowerTypes = test.mAllowOthers;
            // In the last case the laser's item does not help: the goal of 2 asks for guns, and
            // only one was built.
            EXPECT_EQ(std::pair(usage->Evaluate(), items->Evaluate()), std::pair(test.mUsage, test.mItems))
                << "case " << &test - cases;
        }
        // Level 0 guns over the six missions: 1 + 2 + 1 + 2 + 2 + 1 = 9. The laser was built in
        // three of them.
        EXPECT_EQ(std::pair(GetStat(1, "total:tb:gun:0"), GetStat(1, "total:tia:laser")),
                  std::pair(9.0f, 3.0f));
        EXPECT_EQ(GetStat(1, KZStat::BuiltAllTowerTypesLevel0), 1.0f);
        // The six missions together cover all four descriptions, but no single one has both gun:2
        // and laser:0.
        EXPECT_EQ(GetStat(1, KZStat::BuiltAllTowerTypesAllLevels), 0.0f);
    });
}
