// Starting, leaving, saving and restoring missions.

#include "engine/fileio/kzserializecontext.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/online/kzitems.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/threads/kzframeclock.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/descriptions/scoresystemsettings.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/progress/gamestats.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/projectile.h"
#include "tests/game/gameplaymode/devices.h"
#include "tests/game/gameplaymode/landfall.h"
#include "tests/game/storedfiles.h"
#include "tests/reports.h"

#include <malloc.h>

namespace {

using testing::HasSubstr;

template <class List, class Condition>
bool Any(const List& objects, Condition condition) {
    return std::ranges::any_of(objects,
                               [&](const auto& object) { return object && condition(*object.Get()); });
}

bool IsCoreCarried() {
    return Any(gMobSystem->GetMobs(), [](const Mob& mob) { return !mob.GetCarriedCores().empty(); });
}

bool IsShotInFlight() {
    return Any(gTowerSystem->GetProjectiles(), [](const Projectile& shot) { return shot.IsInFlight(); });
}

TEST(Loading, TheMissionOfTheCommandLineWaitsForThePlayer) {
    Play(
        []() -> GameScript {
            co_await Until([] { return gpGameUI && gpGameUI->GetMissionLoad(); });
            EXPECT_EQ(gpGameUI->GetSelectedMissionId(), "NightWatchPair");
            EXPECT_EQ(gpGameUI->GetSelectedChapterId(),
                      gpGameUI->FindMissionDescription("NightWatch")->mChapterId);
            EXPECT_EQ(gpGameUI->GetSelectedModeLoadoutId(), "story"); // The menus find a saved game by it.
            const GameplayMode& mode = GetGameplayMode();
            co_await Until([&] { return mode.GetLoader().GetState() == GameplayModeState::ReadyToPlay; });
            co_await Frames(100);
            EXPECT_FALSE(GetSessionMissionSystem()->IsPlaying());
            co_await Press(Keyboard_SPACE);
            co_await Within(2, "play", [] { return GetSessionMissionSystem()->IsPlaying(); });
        },
        {"-mode", "GameplayMode", "-mission", "Beta/NightWatchPair.mission"});
}

TEST(Loading, PassesEveryStateAndWaitsForThePlayer) {
    Play([]() -> GameScript {
        std::vector<i32> states;
        RequestMission(cLandfall);
        co_await Until([&] {
            const i32 state = static_cast<i32>(GetGameplayMode().GetLoader().GetState());
            if (states.empty() || states.back() != state)
                states.push_back(state);
            return !GetGameplayMode().GetCheckpoints().IsEmpty();
        });
        EXPECT_THAT(states, testing::ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13));
        EXPECT_EQ(GetStat(KZStat::Resources), GetLandfall().mStartingResourceCount);
        EXPECT_EQ(GetStat(KZStat::NumPowerCoresInHousing), GetLandfall().mStartingPowerCoreCount);

        KZPost<MessageType::GameplayModeSetState>(cNoHandle, cSubscribers, 17);
        co_await Frames(30);
        EXPECT_EQ(GetGameplayMode().GetLoader().GetState(), GameplayModeState::ReadyToPlay);
        EXPECT_FALSE(GetSessionMissionSystem()->IsPlaying());
    });
}

// The loader names two housings. Mobs find no way to another one.
TEST(Loading, HousingsWithoutANameGetNoCores) {
    Play([]() -> GameScript {
        GetLandfall().mMultiplayerMode = MultiplayerMode::TwoPlayers;
        co_await StartMission(cLandfall);
        const u32 numCores = gPowerCoreSystem->CountCoresInPlay(~0u);
        const Block& named = *gpGameSession->FindPowerCoreHousing("PowerCoreHousing01");
        for (const KZString& name : {KZString(), KZString(GameWorld::cSecondPlayerPrefix)}) {
            Block* unnamed = gBlockContent->CreateBlock(named.GetDescription()->mId);
            unnamed->SetName(name);
            GetSessionWorld()->PlaceBlock(unnamed);
        }
        KZPost<MessageType::PowerCoreInitialSpawn>(cNoHandle, GetGameplayMode().GetHandle());
        EXPECT_EQ(gPowerCoreSystem->CountCoresInPlay(~0u), 2 * numCores);
    });
}

TEST(Loading, NamesWhatIsMissingAndLetsThePlayerLeave) {
    Play(
        []() -> GameScript {
            LogLines log;
            const KZString map = GetLandfall().mMapFileName;
            const struct {
                const char *mission, *map, *cause, *briefing;
            } cases[] = {{"Beta/Nowhere.mission", "", "Beta/Nowhere.mission", ""},
                         {"Gameplay/settings.game", "", "is no mission", ""},
                         {"Beta/Landfall.mission", "Levels/nowhere.vlw", "nowhere.vlw", "Landfall"},
                         {"Beta/Landfall.mission", "palette.png", "list of blocks", "Landfall"}};
            gpGameUI->mSelections.mMissionId = "Landfall";
            for (const auto& test : cases) {
                GetLandfall().mMapFileName = test.map;
                const MissionChoice choice = {test.mission};
                co_await StartMission(choice);
                EXPECT_THAT(log.Take(),
                            testing::ContainsRegex(std::string("cannot be loaded: [^\n]*") + test.cause));
                EXPECT_EQ(gpGameUI->GetSelectedMissionId(), test.briefing);
                KZPost<MessageType::MessageBoxButtonPressed>(cNoHandle, GetGameplayMode().GetHandle(), 0);
                co_await Within(1, "the menu", [] { return !gpGameSession; });
            }
            GetLandfall().mMapFileName = map;
            co_await StartMission(cLandfall);
            EXPECT_TRUE(IsPlaying());
        },
        {"-mission", "Beta/Nowhere.mission"});
}

TEST(Loading, FiftyVisitsLeaveNothingBehind) {
    Play([]() -> GameScript {
        u32 numObjects = 0;
        size_t numBytes = 0;
        for (u32 visit = 1; visit <= 50; ++visit) {
            co_await StartMission(cLandfall);
            Build("cannon", 0);
            SpawnMob("warden", 1.0f);
            co_await Frames(visit % 10 == 0 ? 600 : 60);
            co_await LeaveMission();
            co_await Frames(200); // Effects fade, and screens close.
            // The caches have filled by the tenth visit.
            if (visit == 10) {
                numObjects = gpObjectManager->GetNumLiveObjects();
                numBytes = mallinfo2().uordblks;
            }
        }
        // An asset or a request may just be under way. A leak would add one object for each visit.
        EXPECT_LT(gpObjectManager->GetNumLiveObjects(), numObjects + 10);
        EXPECT_LT(mallinfo2().uordblks, numBytes + 1024 * 1024);
    });
}

TEST(Loading, AMapCanBeWalkedWithoutAMission) {
    Play(
        []() -> GameScript {
            gpGameManager->SetPendingMode(KZApplicationModeId::Gameplay);
            co_await PassLoadingScreen();
            EXPECT_TRUE(IsPlaying() && !GetSessionMissionSystem());
            KZPost<MessageType::TestBlockTransformations>(cNoHandle, cSubscribers);
            co_await Frames(100);
        },
        {"-vlw", "Levels/landfall.vlw"});
    Play(
        []() -> GameScript {
            gpGameManager->SetPendingMode(KZApplicationModeId::Gameplay);
            co_await Within(10, "the message that the map cannot be read",
                            [] { return GetGameplayMode().GetLoader().HasFailed(); });
        },
        {"-vlw", "Levels/nowhere.vlw"});
}

GameScript GoBack(i32 count, std::string* restoredState) {
    const MessageListener listener({MessageType::GameWorldReadyToPlay},
                                   [&](const KZMessage*) { *restoredState = DescribeGameState(); });
    restoredState->clear();
    KZPost<MessageType::CheckpointBack>(cNoHandle, cSubscribers, count, false);
    co_await Within(2, "the checkpoint", [&] { return !restoredState->empty() && IsPlaying(); });
    EXPECT_TRUE(GetSessionMissionSystem()->IsLoaded())
        << "Play has begun before the script's assets have loaded.";
}

size_t CountGlows() {
    KZArray<KZParticleEffectInstance*> glows;
    gpParticleSystem->FindInstancesByEffectName("core_glow", &glows);
    return glows.size();
}

TEST(Checkpoints, RestoreABattle) {
    Play([]() -> GameScript {
        co_await StartMission(cLandfall);
        co_await Until([] { return !GetGameplayMode().GetCheckpoints().IsEmpty(); });
        const std::string start = DescribeGameState();
        Build("cannon", 0);
        Build("gun", 1);
        SpawnMob("brute", 50.0f);
        co_await Within(200, "a shot while a core is carried",
                        [] { return IsCoreCarried() && IsShotInFlight(); });
        GetGameplayMode().SaveCheckpoint();
        const u32 count = GetGameplayMode().GetCheckpoints().GetCount();
        const std::string saved = DescribeGameState();
        const size_t numGlows = CountGlows();

        co_await Within(200, "another wave",
                        [=] { return GetGameplayMode().GetCheckpoints().GetCount() > count; });
        EXPECT_NE(DescribeGameState(), saved);
        std::string restored;
        co_await GoBack(2, &restored);
        EXPECT_EQ(restored, saved);
        EXPECT_EQ(CountGlows(), numGlows) << "The discarded cores still glow.";
        EXPECT_EQ(GetGameplayMode().GetCheckpoints().GetCount(), count);
        KZPost<MessageType::CheckpointBack>(cNoHandle, cSubscribers, 1, false);
        co_await Until([] { return GetGameplayMode().IsLoadingCheckpoint(); });
        co_await GoBack(1, &restored); // by a second press during the load
        EXPECT_EQ(restored, saved);
        co_await Within(200, "the loss of the core", [] { return GetStat(KZStat::NumPowerCoresLost) > 0; });

        co_await GoBack(-1, &restored);
        EXPECT_EQ(restored, start);
        EXPECT_EQ(GetStat(KZStat::TowersBuilt), 0.0f);
        Build("gun", 0);
    });
}

TEST(Checkpoints, KeepTheScoreGraph) {
    Play([]() -> GameScript {
        co_await StartMission(cLandfall);
        Build("gun", 0);
        co_await Until([] { return !GetSessionMissionSystem()->IsWaitingForTowerBuild(); });
        ScoreTimeline timeline;
        const auto update = [&](f32 step) { timeline.Update(nullptr, GetSessionMissionSystem(), step); };
        const auto save = [&] {
            KZSerializeContext context;
            KZStream stream;
            stream.OpenGrowingBuffer();
            EXPECT_TRUE(timeline.Serialize(&context, &stream, true));
            return GetBytes(stream);
        };
        const std::string empty = save();
        for (int second = 0; second < 3; ++second)
            update(1.0f);
        const std::string saved = save();
        EXPECT_GT(saved.size(), empty.size());

        KZSerializeContext context;
        KZStream stream;
        stream.AttachBuffer(saved.data(), saved.size());
        EXPECT_TRUE(timeline.Serialize(&context, &stream, false));
        update(0.0f);
        EXPECT_EQ(save(), saved);
    });
}

TEST(Checkpoints, CancelAnEndThatIsOnItsWay) {
    Play([]() -> GameScript {
        GetLandfall().mStartingPowerCoreCount = 1;
        GetLandfall().GetScoreSettings()->mScoreSettingsOverride = ScoreSettingsOverride::None;
        GetLandfall().GetScoreSettings()->mInterestRate = 1;
        co_await StartMission(cLandfall);
        u32 numEnds = 0;
        const MessageListener listener({MessageType::MissionEnded}, [&](const KZMessage*) { ++numEnds; });
        co_await Frames(10);
        Build("gun", 0); // Nothing counts before the first tower.
        SpawnMob("glider", 100.0f);
        co_await Within(200, "the loss of the core", [] { return GetStat(KZStat::NumPowerCoresLost) > 0; });
        co_await Frames(10);
        const f32 score = GetStat(KZStat::Score), missionTime = GetMissionTime();
        co_await Frames(100);
        EXPECT_EQ(GetStat(KZStat::Score), score) << "The summary shows what was reached until the end.";
        EXPECT_EQ(GetMissionTime(), missionTime);

        // The pause menu asks for the restart while the engine is still paused.
        gpGameManager->RequestEnginePause(true, false, false);
        co_await Frames(2);
        std::string restored;
        GameScript restart = GoBack(-1, &restored);
        restart.Step();
        gpGameManager->RequestEnginePause(false, false, false);
        co_await restart;
        co_await Frames(300);
        EXPECT_EQ(numEnds, 0u);
    });
}

TEST(Checkpoints, LeaveAloneWhatPlayTimeHasEarned) {
    Play([]() -> GameScript {
        const auto getCredit = [] { return GetStat(KZStat::OnlineItemPlaytimeCredit); };
        const auto playUntil = [](f32 time) {
            return Within(70, "the time", [=] { return GetGameplayMode().GetMissionTime() > time; });
        };
        co_await StartMission(cLandfall);
        Build("gun", 0);
        KZItems& items = *gpOnlineManager->GetItems();
        items.SetCreditRange(100.0f, 100.0f);
        gpStatsManager->SetStatValue(1, KZStat::OnlineItemPlaytimeCredit, 50.0f);
        GetGameplayMode().SaveCheckpoint();
        std::string restored;
        for (int round = 0; round < 2; ++round) {
            co_await playUntil(61.0f);
            EXPECT_EQ(items.TakeNewItems().size(), round == 0 ? 1u : 0u);
            EXPECT_EQ(getCredit(), 0.0f) << "The same minute counts again.";
            co_await GoBack(1, &restored);
            EXPECT_EQ(getCredit(), 0.0f) << "What was spent is back.";
        }
        // A mission that begins anew earns anew.
        co_await GoBack(-1, &restored);
        co_await playUntil(61.0f);
        EXPECT_NEAR(getCredit(), 60.0f, 0.1f);
    });
}

KZString GetResumeFileName() {
    return GameUI::MakeResumeFileName("Landfall", gpGameUI->GetSelectedGameType(),
                                      gpGameUI->GetSelectedDifficulty());
}

void StoreResumeFile(const std::string& bytes) {
    EXPECT_TRUE(StorePlayersFile(GetResumeFileName(), bytes));
}

std::string MakeResumeFile(std::span<const u8> checkpoint) {
    CheckpointStore store;
    store.Add(checkpoint);
    KZStream stream;
    stream.OpenGrowingBuffer();
    store.WriteResumeFile(&stream);
    return GetBytes(stream);
}

GameScript ExpectResumedTowers(u32 count, const char* wayOut = "") {
    MissionChoice resumed = cLandfall;
    resumed.mResume = true;
    co_await StartMission(resumed);
    EXPECT_EQ(GetStat(KZStat::TowersBuilt), count) << wayOut;
}

TEST(ResumeFile, IsWrittenHoweverTheMissionIsLeft) {
    const TemporaryPlayerFolder folder;
    const std::vector<std::string> options = {"-noflythrough"};
    const auto play = []() -> GameScript {
        const std::pair<const char*, std::function<void()>> waysOut[] = {
            {"the menu", [] { gpGameManager->SetPendingMode(KZApplicationModeId::Menu); }},
            {"another mission",
             [] {
                 KZPost<MessageType::RequestLoadMissionAsset>(cNoHandle, cSubscribers,
                                                              KZString("Beta/SaltGate.mission"));
             }},
            {"another mode", [] { gpGameManager->SetPendingMode(KZApplicationModeId::Editor); }},
            {"a checkpoint that loads",
             [] {
                 GetGameplayMode().SaveCheckpoint();
                 GetGameplayMode().GoBackCheckpoints(1, false);
                 gpGameManager->SetPendingMode(KZApplicationModeId::Menu);
             }},
        };
        for (const auto& wayOut : waysOut) {
            co_await StartMission(cLandfall);
            Build("gun", 0);
            co_await Frames(10);
            wayOut.second();
            co_await Frames(10);
            co_await LeaveMission();
            co_await ExpectResumedTowers(1, wayOut.first);
            // A resumed game that was not played on is still there.
            co_await LeaveMission();
            co_await ExpectResumedTowers(1, wayOut.first);
        }
        // A mission that was begun again, but not played, does not replace it. The pause menu asks for a saved game.
        for (const bool usesMenu : {false, true}) {
            co_await StartMission(cLandfall);
            co_await Frames(50);
            if (usesMenu)
                KZPost<MessageType::ResumeSave>(cNoHandle, GetGameplayMode().GetHandle());
            co_await LeaveMission();
        }
    };
    EXPECT_EQ(RunGame({.mArguments = options}, play), 0);
    EXPECT_EQ(
        RunGame({.mArguments = options}, [] { return ExpectResumedTowers(1, "the end of the program"); }), 0);
}

TEST(ResumeFile, LeavesAloneWhatWasEarned) {
    const TemporaryPlayerFolder folder;
    const auto earn = []() -> GameScript {
        co_await StartMission(cLandfall);
        Build("gun", 0);
        gpOnlineManager->GetItems()->AwardInternalItem(101);
        gpStatsManager->SetStatValue(1, KZStat::OnlineItemPlaytimeCredit, 70.0f);
        co_await LeaveMission();
    };
    const auto resume = []() -> GameScript {
        EXPECT_EQ(GetStat(KZStat::OnlineItemPlaytimeCredit), 70.0f);
        gpStatsManager->SetStatValue(1, KZStat::OnlineItemPlaytimeCredit, 90.0f); // earned in another mission
        co_await ExpectResumedTowers(1);
        EXPECT_EQ(GetStat(KZStat::OnlineItemPlaytimeCredit), 90.0f);
        EXPECT_THAT(gpOnlineManager->GetItems()->TakeNewItems(), testing::ElementsAre(101));
    };
    EXPECT_EQ(RunGame({.mArguments = {"-noflythrough"}}, earn), 0);
    EXPECT_EQ(RunGame({.mArguments = {"-noflythrough"}}, resume), 0);
}

TEST(ResumeFile, OfALostMissionCountsOnlyWhatIsNewWhenItEndsAgain) {
    Play([]() -> GameScript {
        co_await StartMission(cLandfall);
        for (const u32 numTowers : {1u, 2u}) {
            gpStatsManager->SetStatValue(1, KZStat::Resources, 1000.0f);
            Build("gun", numTowers - 1);
            co_await Frames(10);
            auto* result = KZCreate<KZMessageData_MissionEnded>();
            result->mWinningPlayers = 0;
            KZPost<MessageType::MissionEnded>(cNoHandle, cSubscribers, result);
            co_await Frames(5);
            EXPECT_EQ(GetStat(KZStat::TotalTowersBuiltSP), numTowers);
            EXPECT_EQ(gpStatsManager->GetNamedStatValue(1, "total:tb:gun:0"), numTowers);
            co_await LeaveMission();
            co_await ExpectResumedTowers(numTowers);
        }
    });
}

TEST(ResumeFile, IsWrittenAtEachWaveAndKeepsTheWaysBack) {
    const TemporaryPlayerFolder folder;
    std::string afterCrash;
    const auto play = [&]() -> GameScript {
        const auto getCount = [] { return GetGameplayMode().GetCheckpoints().GetCount(); };
        co_await StartMission(cLandfall);
        Build("gun", 0);
        co_await Within(200, "the second wave", [=] { return getCount() == 3; });
        co_await Frames(2);
        afterCrash = ReadPlayersFile(GetResumeFileName());
        Build("gun", 1);
        co_await Frames(10);
        co_await LeaveMission();

        // Backspace goes to the start of the wave, wherever in it the player has left.
        co_await ExpectResumedTowers(2);
        EXPECT_EQ(getCount(), 3u);
        std::string restored;
        co_await GoBack(1, &restored);
        EXPECT_EQ(GetStat(KZStat::TowersBuilt), 1.0f);
        co_await LeaveMission();

        StoreResumeFile(afterCrash);
        co_await ExpectResumedTowers(1);
        co_await GoBack(2, &restored);
        EXPECT_EQ(getCount(), 2u);
    };
    EXPECT_EQ(RunGame({.mArguments = {"-noflythrough"}}, play), 0);
}

TEST(ResumeFile, ThatCannotBeReadStays) {
    Play([]() -> GameScript {
        co_await StartMission(cLandfall);
        Build("gun", 0);
        SpawnMob("drifter", 10.0f);
        co_await Frames(300);
        GetGameplayMode().SaveCheckpoint();
        const CheckpointStore& store = GetGameplayMode().GetCheckpoints();
        const std::span<const u8> bytes = store.Get(store.GetCount() - 1);

        // The other files are whole, but their checkpoint ends early, or holds a record of another layout.
        std::vector<std::pair<std::string, const char*>> cases;
        cases.emplace_back(MakeResumeFile(bytes).replace(bytes.size() / 2, 4, "oops"), "is damaged");
        for (const size_t size : {bytes.size() / 10, bytes.size() * 3 / 4, bytes.size() - 1})
            cases.emplace_back(MakeResumeFile(bytes.first(size)), "Checkpoint load failed.");
        KZArray<u8> otherLayout(bytes.begin(), bytes.end());
        constexpr u8 cLayout[] = {0x69, 0xA5, 0x79, 0x33}; // of a mob's network object
        ++std::ranges::search(otherLayout, cLayout).front();
        cases.emplace_back(MakeResumeFile(otherLayout), "Checkpoint load failed.");
        MissionChoice resumed = cLandfall;
        resumed.mResume = true;
        LogLines log;
        const ExpectedAssertions expected; // of the objects that cannot be read
        co_await LeaveMission();
        for (const auto& test : cases) {
            StoreResumeFile(test.first);
            co_await StartMission(resumed);
            co_await Frames(30);
            EXPECT_THAT(log.Take(), testing::AllOf(HasSubstr(test.second), HasSubstr("cannot be loaded")));
            EXPECT_FALSE(
                std::ranges::any_of(gpObjectManager->GetGameObjects(),
                                    [](const KZGameObject* object) { return object->IsA(Tower::cTypeHash); }))
                << "A tower of the refused file is still there.";
            KZPost<MessageType::MessageBoxButtonPressed>(cNoHandle, GetGameplayMode().GetHandle(), 0);
            co_await Within(1, "the menu", [] { return !gpGameSession; });
            EXPECT_EQ(ReadPlayersFile(GetResumeFileName()), test.first);
        }
    });
}

TEST(ResumeFile, FromBeforeAVictoryDoesNotTakeTheMedalAway) {
    const TemporaryPlayerFolder folder;
    f32 medal = 0.0f;
    const auto win = [&]() -> GameScript {
        co_await StartMission(cLandfall);
        Build("gun", 0);
        co_await Frames(10);
        co_await LeaveMission();
        const std::string saved = ReadPlayersFile(GetResumeFileName());
        EXPECT_FALSE(saved.empty());
        const Plan plan = GetWinningPlan();
        PlayResult result;
        co_await PlayPlan(plan, {}, &result);
        EXPECT_NE(result.mMedal, "None");
        medal = gGameStats->GetMissionCompletionLevel("Landfall");

        co_await LeaveMission();
        EXPECT_EQ(ReadPlayersFile(GetResumeFileName()), "") << "The game that was won is still offered.";
        StoreResumeFile(saved);
    };
    const auto resume = [&]() -> GameScript {
        MissionChoice resumed = cLandfall;
        resumed.mResume = true;
        LogLines log;
        co_await StartMission(resumed);
        EXPECT_THAT(log.Take(), testing::ContainsRegex("ResumeLoadingComplete.*WorldLoadingComplete"));
        EXPECT_GE(medal, 4.0f);
        EXPECT_EQ(gGameStats->GetMissionCompletionLevel("Landfall"), medal);
    };
    EXPECT_EQ(RunGame({}, win), 0);
    EXPECT_EQ(RunGame({}, resume), 0);
}

} // namespace
