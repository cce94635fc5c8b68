// Items and progress in the running game, with its real content.

#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/online/kzachievementdescription.h"
#include "engine/online/kzachievements.h"
#include "engine/online/kzitems.h"
#include "engine/online/kzleaderboards.h"
#include "engine/online/kzonlinemanager.h"
#include "game/core/controllers/towercontroller.h"
#include "game/core/descriptions/itemdescription.h"
#include "game/core/descriptions/loadoutdescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/powercores/powercore.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/progress/gameleaderboards.h"
#include "game/core/progress/gamestats.h"
#include "game/core/progress/itemsystem.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/specialweapon.h"
#include "tests/game/gameplaymode/landfall.h"

using testing::ElementsAre;

namespace {

constexpr u32 cLongBarrels = 101, cCoarseSights = 102, cSaltLens = 105;

f32 GetFactor(const KZGameObject& object, KZAuraProperty property) {
    return object.GetAuraPropertyBag().GetModifiedValue(property, 100.0f) / 100.0f;
}

// Returns the IDs of the achievements that are met at the time of the call; the list does not
// follow later changes.
std::vector<std::string> GetAchieved() {
    std::vector<std::string> achieved;
    for (const KZAchievement* achievement : gpOnlineManager->GetAchievements()->GetAchievements()) {
        if (achievement->mIsAchieved)
            achieved.emplace_back(achievement->mDescription->mAchievementID);
    }
    return achieved;
}

} // namespace

TEST(WholeGame, ItemsOfMissionLoadoutAndDifficultyTakeEffect) {
    Play([]() -> GameScript {
        // The items are awarded in the reverse of the order expected below, so the first place of
        // cLongBarrels does not come from the order of the awards. cSaltLens is not among the
        // items for guns.
        for (const u32 id : {cSaltLens, cCoarseSights, cLongBarrels})
            gpOnlineManager->GetItems()->AwardInternalItem(id);
        KZArray<ItemDescription*> owned;
        EXPECT_EQ(gItemSystem->GetOwnedItemsForTowerType("gun", &owned), 2u);
        EXPECT_EQ(owned.at(0)->mId, cLongBarrels);
        KZArray<CommanderDescription*> commanders;
        EXPECT_EQ(gItemSystem->GetCommandersForMission("Landfall", &commanders), 4u);
        // Only one of the two allowed commanders is found, so a name without a commander is passed
        // over.
        GetLandfall().mAllowedCommandersAssets = {"Commanders/nobody.commander", "Commanders/ilka.commander"};
        EXPECT_EQ(gItemSystem->GetCommandersForMission("Landfall", &commanders), 1u);

        MissionChoice choice = cLandfall;
        choice.mDifficulty = "brutal";
        // 999 was never awarded. It must neither stop the mission from starting nor raise the
        // count of applied items.
        choice.mItems = {cLongBarrels, cCoarseSights, cSaltLens, 999};
        co_await StartMission(choice);
        // The load further down needs a checkpoint to go back to, so nothing is built before there
        // is one.
        co_await Until([] { return !GetGameplayMode().GetCheckpoints().IsEmpty(); });
        // The gun should get the effects of both its items. The inferno is there to show that they
        // do not spread to other towers.
        Build("gun", 0);
        Build("inferno", 1);
        SpawnMob("drifter", 1.0f);
        co_await Frames(5);

        // A checkpoint must neither lose the items' effects nor apply and count them again, whatever is chosen by then.
        KZPost<MessageType::CheckpointSave>(cNoHandle, cSubscribers);
        co_await Frames(1);
        // The choice changes after the save. The load has to bring back the items the mission was
        // started with, so the gun must still aim at the strongest mob afterwards.
        gItemSystem->SetItemActive(cCoarseSights, false);
        KZPost<MessageType::CheckpointBack>(cNoHandle, cSubscribers, 1, false);
        // The load does not begin at once. Waiting only for IsPlaying could succeed before it
        // starts and test the old state, so the script first waits for play to stop.
        co_await Within(10, "the load", [] { return !IsPlaying(); });
        co_await Until(IsPlaying);

        // Towers, mobs and cores are looked up after the load, because pointers from before it may
        // be stale.
        const auto& towers = gTowerSystem->GetTowers();
        EXPECT_FLOAT_EQ(GetFactor(*towers.at(0), KZAuraProperty::RangeMax), 1.1f);
        EXPECT_FLOAT_EQ(GetFactor(*towers.at(0), KZAuraProperty::Damage), 1.0f);
        EXPECT_EQ(towers.at(0)->GetController(0)->GetTargetingMode(), TargetingMode::Strongest);
        EXPECT_FLOAT_EQ(GetFactor(*towers.at(1), KZAuraProperty::RangeMax), 1.0f);
        // Two items on one gun give 2. A load that applied them again would make it 4.
        EXPECT_EQ(GetStat(KZStat::TowerItemsApplied), 2.0f);
        const auto getGunsWithItems = [] {
            u32 inMission = 0, inTotal = 0;
            gGameStats->GetTowerItemsApplied("gun", &inMission, &inTotal);
            return inMission;
        };
        // This counts guns and not items, so the gun with two items is 1.
        EXPECT_EQ(getGunsWithItems(), 1u);
        const Mob* mob = gMobSystem->GetMobs().at(0);
        // Brutal drifters have 1.6 times the health of their description here, without an item of
        // the mission.
        EXPECT_FLOAT_EQ(mob->GetMaximumHealth(), 1.6f * mob->GetDescription()->mHealth);
        EXPECT_FLOAT_EQ(GetFactor(*gPowerCoreSystem->GetCores().at(0), KZAuraProperty::Speed), 1.25f);

        const KZArray<MissionWaveInfo>& waves = GetSessionMissionSystem()->GetWaveInfos();
        // Labels count from 1, while the array starts at 0.
        EXPECT_EQ(waves.at(3).mLabel, "4");
        EXPECT_GT(waves.at(3).mStartTime, waves.at(2).mStartTime);
        EXPECT_THAT(waves.at(3).mIcons,
                    ElementsAre("Mobs/Icons/strider.png", "Mobs/Icons/drifter.png", "Mobs/Icons/glider.png"));

        // With -1 the mission goes back to a time before the gun was built, so its count falls to
        // 0.
        KZPost<MessageType::CheckpointBack>(cNoHandle, cSubscribers, -1, false);
        co_await Within(10, "the load", [] { return !IsPlaying(); });
        co_await Until(IsPlaying);
        EXPECT_EQ(getGunsWithItems(), 0u);
    });
}

// This mission brings an item of its own, which makes the drifters as tough as those of the next difficulty.
TEST(WholeGame, NightWatchForTwoHasEveryDifficulty) {
    Play([]() -> GameScript {
        // Brutal gives 1.9 where Landfall has 1.6, which is one step of 0.3 more.
        const std::pair<const char*, f32> cases[] = {
            {"easy", 1.0f}, {"normal", 1.3f}, {"hard", 1.6f}, {"brutal", 1.9f}};
        for (const auto& [difficulty, health] : cases) {
            const MissionChoice choice = {.mAssetName = "Beta/NightWatchPair.mission",
                                          .mDifficulty = difficulty};
            co_await StartMission(choice);
            KZMessageData_MobSpawn spawn;
            spawn.mMobName = "drifter";
            // A scale of 1 leaves the health to the difficulty and the mission's item.
            spawn.mHealthScale = 1.0f;
            spawn.mEntrySpawnName = "west_entry";
            spawn.mExitSpawnName = "west_exit";
            KZPost<MessageType::MobSpawn>(cNoHandle, cSubscribers, spawn);
            co_await Frames(5);
            const Mob* mob = gMobSystem->GetMobs().at(0);
            EXPECT_FLOAT_EQ(mob->GetMaximumHealth(), health * mob->GetDescription()->mHealth) << difficulty;
            // The mission is left in each round, so that the first mob of the next one is its own
            // drifter and not one from the difficulty before.
            co_await LeaveMission();
        }
    });
}

TEST(WholeGame, AWinWithGunsOnlyTakesAGunAndNoSpecialWeapon) {
    // The three rounds are a win without towers, one with a gun, and one with a gun and the
    // weapon. Only the second earns old_reliable. Each Play has to begin without the achievements
    // of the last, or the third round would fail.
    for (const auto& [builds, fires] : {std::pair(false, false), {true, false}, {true, true}}) {
        Play([=]() -> GameScript {
            MissionChoice choice = cLandfall;
            choice.mCommander = "sela";
            co_await StartMission(choice);
            if (builds)
                Build("gun", 0);
            // This trigger comes from the mission and is posted in every round. It must not count
            // as a use of the weapon by the player, or the second round would miss its
            // achievement.
            KZMessageData_TriggerSpecialWeapon missionsOwn;
            missionsOwn.mIgnoreCooldown = true;
            KZPost<MessageType::TriggerSpecialWeapon>(cNoHandle, cSubscribers, missionsOwn);
            // The sender is the player's active weapon, which tells this shot from the mission's
            // own.
            if (fires)
                KZPost<MessageType::SpecialWeaponFired>(gTowerSystem->GetActiveSpecialWeapon()->GetHandle(),
                                                        cSubscribers);
            co_await Frames(5);
            auto* result = KZCreate<KZMessageData_MissionEnded>();
            result->mWinningPlayers = 1;
            KZPost<MessageType::MissionEnded>(cNoHandle, cSubscribers, result);
            co_await Frames(5);
            const std::vector<std::string> achieved = GetAchieved();
            EXPECT_THAT(achieved, testing::Contains("first_light"));
            // The count is compared with 0 or 1, so an achievement that is listed twice fails as
            // well.
            EXPECT_EQ(std::ranges::count(achieved, "old_reliable"), builds && !fires);
        });
    }
}

TEST(WholeGame, AWinIsRememberedEvenIfTheGameEndsAtOnce) {
    // Both games use this folder, so it must outlive them: the second can know of the win only
    // through what the first stored there.
    const TemporaryPlayerFolder folder;
    const Plan plan = GetWinningPlan();
    PlayResult result;
    f32 kills = 0.0f;
    // The script is a coroutine that reaches its captures through the lambda, so the lambda is
    // kept in a variable that lives until the game has ended.
    const auto win = [&]() -> GameScript {
        co_await PlayPlan(plan, {}, &result);
        kills = GetStat(KZStat::MobsNumDestroyed);
        EXPECT_EQ(kills, GetStat(KZStat::MobsNumSpawned));
        EXPECT_GT(GetStat(KZStat::TowersDamageDone), kills);
        EXPECT_EQ(GetStat(KZStat::TowersSold), 1.0f);
        EXPECT_GT(gGameStats->GetTowerBuiltCount("gun", 1), 0);
    };
    const auto lookBack = [&]() -> GameScript {
        EXPECT_GE(gGameStats->GetMissionCompletionLevel("Landfall"), 4.0f);
        // The win is the only mission in this folder, so the total equals its kills.
        EXPECT_EQ(GetStat(KZStat::TotalMobsNumDestroyedSP), kills);
        const LeaderboardListener* board = gpOnlineManager->GetLeaderboards()->FindOrCreateListener(
            "Landfall_story_normal", GameLeaderboards::cTemplateName, true, cNoHandle);
        // The entry may arrive late, so its rank is awaited before the score is compared.
        co_await Within(600, "the high score", [&] { return board->GetOwnEntry().mGlobalRank == 1; });
        EXPECT_EQ(board->GetOwnEntry().mScore, static_cast<i64>(result.mScore));

        EXPECT_THAT(GetAchieved(), testing::Contains("first_light"));
        EXPECT_THAT(GetAchieved(), testing::Not(testing::Contains("old_reliable")));
    };
    EXPECT_EQ(RunGame({}, win), 0);
    // Without a win there is nothing to look back on, so the test stops here.
    ASSERT_EQ(result.mResult, "won");
    EXPECT_EQ(RunGame({}, lookBack), 0);
}
