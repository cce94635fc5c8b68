// GameStats between missions: resetting, lifetime totals and queries. gamestatsmessages.cpp records the events.

#include "game/core/progress/gamestats.h"

#include "engine/networking/kzplayers.h"
#include "engine/online/kzachievements.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/online/kzonlinestats.h"
#include "engine/threads/kzframeclock.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/descriptions/itemdescription.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/descriptions/specialweapondescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/progress/achievementtasks.h"
#include "game/core/progress/itemsystem.h"
#include "game/core/progress/statnames.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/gamesession.h"

// The helpers below call through this pointer without a null check, so they may run only while it
// is set.
GameStats* gGameStats = nullptr;

namespace {

// What ResetPlayerStats sets to 0 for a new mission. Every mission statistic in cTotals has to be
// here too: the counted amounts are also reset, so a value left over from the last mission would
// be added to the totals again.
constexpr KZStat cMissionStats[] = {
    KZStat::TowersBuilt,
    KZStat::TowersUpgraded,
    KZStat::TowersSold,
    KZStat::TowerItemsApplied,
    KZStat::TowersDamageDone,
    KZStat::MobsNumSpawned,
    KZStat::MobsNumDestroyed,
    KZStat::MobsNumDestroyedWithCores,
    KZStat::NumShowMobInfo,
    KZStat::MobBossNumDestroyed,
    KZStat::BronzeMedalEarned,
    KZStat::SilverMedalEarned,
    KZStat::GoldMedalEarned,
    KZStat::MissionWon,
    KZStat::MissionCompletionLevel,
    KZStat::NumPowerCoreRecovered,
    KZStat::NumCheckpointLoads,
    KZStat::BuiltAllTowerTypesLevel0,
    KZStat::BuiltAllTowerTypesAllLevels,
    KZStat::MasterKeyEventActivatedCount,
    KZStat::MaxGameSpeedStreakLength2x,
    KZStat::MaxGameSpeedStreakLength3x,
    KZStat::MaxGameSpeedStreakLength4x,
    KZStat::MaxGameSpeedStreakLength5x,
    KZStat::MaxCoreRecaptureFrenzyCount,
};

// Lists whose name is the token alone. Those whose names also contain a tower, mob, weapon or
// checkpoint are cleared separately in ResetPlayerStats.
constexpr const char* cPlainLists[] = {
    cCoreReturnedString,     cGameSpeedString,         cHeatMapOnString,       cHeatMapOffString,
    cPathVisibilityOnString, cPathVisibilityOffString, cPIPVisibilityOnString, cPIPVisibilityOffString,
    cPIPMinsizeOnString,     cPIPMinSizeOffString,     cCameraZoomInString,    cCameraZoomOutString,
    cCameraRotateCWString,   cCameraRotateCCWString,
};

// A mission statistic and the two lifetime totals it can feed. IsMatch decides which of them
// grows, so a mission counts towards one and not both.
struct Total {
    KZStat mMission, mOffline, mOnline;
};

constexpr Total cTotals[] = {
    {KZStat::BronzeMedalEarned, KZStat::TotalBronzeMedalsEarnedSP, KZStat::TotalBronzeMedalsEarnedMP},
    {KZStat::SilverMedalEarned, KZStat::TotalSilverMedalsEarnedSP, KZStat::TotalSilverMedalsEarnedMP},
    {KZStat::GoldMedalEarned, KZStat::TotalGoldMedalsEarnedSP, KZStat::TotalGoldMedalsEarnedMP},
    {KZStat::MobsNumSpawned, KZStat::TotalMobsNumSpawnedSP, KZStat::TotalMobsNumSpawnedMP},
    {KZStat::MobsNumDestroyed, KZStat::TotalMobsNumDestroyedSP, KZStat::TotalMobsNumDestroyedMP},
    {KZStat::MobBossNumDestroyed, KZStat::TotalMobBossNumDestroyedSP, KZStat::TotalMobBossNumDestroyedMP},
    {KZStat::TowersDamageDone, KZStat::TotalTowersDamageDoneSP, KZStat::TotalTowersDamageDoneMP},
    {KZStat::TowersBuilt, KZStat::TotalTowersBuiltSP, KZStat::TotalTowersBuiltMP},
    {KZStat::TowersUpgraded, KZStat::TotalTowersUpgradedSP, KZStat::TotalTowersUpgradedMP},
    {KZStat::TowersSold, KZStat::TotalTowersSoldSP, KZStat::TotalTowersSoldMP},
    {KZStat::TowerItemsApplied, KZStat::TotalTowerItemsAppliedSP, KZStat::TotalTowerItemsAppliedMP},
    {KZStat::MasterKeyEventActivatedCount, KZStat::TotalMasterKeyEventActivatedCountSP,
     KZStat::TotalMasterKeyEventActivatedCountMP},
};

// A host can report anything, but the client's totals and its place on the leaderboards last. For each second of a
// match, these are about ten times what good players reach.
constexpr std::pair<KZStat, f32> cMostPerSecond[] = {
    {KZStat::Score, 250.0f},
    {KZStat::TowersDamageDone, 10000.0f},
    {KZStat::MobsNumSpawned, 10.0f},
    {KZStat::MobsNumDestroyed, 10.0f},
    {KZStat::MobsNumDestroyedWithCores, 10.0f},
    {KZStat::MobBossNumDestroyed, 1.0f},
    {KZStat::TowersBuilt, 5.0f},
    {KZStat::TowersUpgraded, 5.0f},
    {KZStat::TowersSold, 5.0f},
    {KZStat::TowerItemsApplied, 5.0f},
    {KZStat::NumPowerCoreRecovered, 5.0f},
    {KZStat::MaxCoreRecaptureFrenzyCount, 1.0f},
};

struct TowerKind {
    KZString mType;
    u32 mLevel;
};

// Gives an empty array when there is no tower system, so callers can loop over the result without
// a check.
KZArray<BoostTowerDescription*> GetBoostTowers() {
    KZArray<BoostTowerDescription*> descriptions;
    if (gTowerSystem)
        gTowerSystem->GetBoostTowerDescriptions(&descriptions);
    return descriptions;
}

// Every tower at every level, and the boost towers at level 0.
KZArray<TowerKind> GetTowerKinds() {
    KZArray<TowerKind> kinds;
    if (gTowerSystem) {
        // A tower has a description per level, so its type occurs once for each of them. Code that
        // works per type has to pick out level 0.
        for (const TowerDescription* tower : gTowerSystem->GetTowerDescriptions())
            kinds.push_back({tower->mTowerTypeName, tower->mUpgrade});
    }
    for (const BoostTowerDescription* tower : GetBoostTowers())
        kinds.push_back({tower->mTowerTypeName, 0});
    return kinds;
}

KZArray<SpecialWeaponDescription*> GetSpecialWeapons() {
    return gTowerSystem ? gTowerSystem->GetSpecialWeaponDescriptions() : KZArray<SpecialWeaponDescription*>();
}

// The start times of waves from earlier missions remain as zeros, and those of waves that a checkpoint has undone
// keep their values. Neither kind is counted.
u32 CountStartedWaves() {
    u32 count = 0;
    // Waves are numbered from 1, and the count ends at the first one without a start time.
    while (GetStat(1, MakeStatString(cMobWaveString, count + 1)) > 0.0f)
        ++count;
    const MissionSystem* mission = GetSessionMissionSystem();
    // If 12 start times are left after a checkpoint went back to wave 8, the result is 8.
    return mission ? std::min(count, mission->GetWaveNumber()) : count;
}

KZString GetMissionName() {
    const MissionDescription* mission = gpGameSession ? gpGameSession->GetMissionDescription() : nullptr;
    return mission ? mission->mName : KZString("None");
}

// Calls the function for each lifetime total: with it, with the name of what it already has of this mission, and with what
// the mission has brought so far.
template <class Function>
void ForEachTotal(Function&& function) {
    // These totals are passed as a KZStat and the ones below as a string, so the function has to
    // accept both.
    for (const Total& total : cTotals)
        function(IsMatch() ? total.mOnline : total.mOffline,
                 MakeStatString(cCountedString, KZStatsManager::GetStatName(total.mMission)),
                 GetStat(1, total.mMission));
    // Both names are made from the same parts, so a total and its counted amount cannot drift
    // apart.
    const auto call = [&](f32 value, const auto&... parts) {
        function(MakeStatString(cTotalString, parts...), MakeStatString(cCountedString, parts...), value);
    };
    const u32 waves = CountStartedWaves();
    // The last wave that started was survived only if the mission was won: a loss in wave 8 counts
    // 7. The test for 0 keeps the unsigned subtraction from wrapping round when no wave has
    // started.
    call(static_cast<f32>(GetStat(1, KZStat::MissionWon) > 0.0f || waves == 0 ? waves : waves - 1),
         cMobWaveString, GetMissionName());
    for (const auto& [type, level] : GetTowerKinds()) {
        // Items are counted per type, not per level, so going on with the higher levels would add
        // the same items once more for each of them.
        if (level > 0)
            continue;
        call(static_cast<f32>(gGameStats->GetTowerBuiltCount(type, 0)), cTowerTypeBuiltString, type, 0);
        call(GetStat(1, MakeStatString(cTowerItemAppliedString, type)), cTowerItemAppliedString, type);
    }
}

void SetTowerFigures() {
    // Both begin as true and fall at the first tower that is missing. If a tower with levels 0 to
    // 2 was built at 0 and 1 but not at 2, the first figure can still hold while the second
    // cannot.
    bool builtAllAtLevel0 = true, builtAll = true;
    for (const auto& [type, level] : GetTowerKinds()) {
        const bool isBuilt = gGameStats->GetTowerBuiltCount(type, level) > 0;
        builtAll = builtAll && isBuilt;
        builtAllAtLevel0 = builtAllAtLevel0 && (isBuilt || level > 0);
    }
    gpStatsManager->SetStatValue(1, KZStat::BuiltAllTowerTypesLevel0, builtAllAtLevel0);
    gpStatsManager->SetStatValue(1, KZStat::BuiltAllTowerTypesAllLevels, builtAll);

    for (const SpecialWeaponDescription* weapon : GetSpecialWeapons()) {
        // A shot adds an entry to the list, so its size is the number of shots. The name of that
        // number has to come out the same as in ResetPlayerStats and RegisterTowerSaveOptions,
        // which build it from three parts.
        const KZString shots = MakeStatString(cSpecialWeaponFiredString, weapon->mTypeName);
        gpStatsManager->SetNamedStatValue(1, MakeStatString(cNumString, shots),
                                          static_cast<f32>(gpStatsManager->GetNamedStatArraySize(1, shots)));
    }
}

// Puts a mission's best level and its total of survived waves into the profile. Repeating it for a
// mission sets the same options again.
void RegisterMissionSaveOptions(const KZString& missionName) {
    for (const char* token : {cMissionCompletionLevelString, cMobWaveString})
        gpStatsManager->SetNamedStatSaveOptions(MakeStatString(cTotalString, token, missionName),
                                                cStatSaveOption_Profile);
}

} // namespace

void GameStats::RegisterTowerSaveOptions() {
    // A type comes up once per level, but the names below do not depend on the level, so the
    // repeats change nothing.
    for (const auto& [type, level] : GetTowerKinds()) {
        // The number of towers built is also kept online, whereas the items applied stay in the
        // profile.
        gpStatsManager->SetNamedStatSaveOptions(MakeStatString(cTotalString, cTowerTypeBuiltString, type, 0),
                                                cStatSaveOption_Profile | cStatSaveOption_Online);
        gpStatsManager->SetNamedStatSaveOptions(MakeStatString(cTotalString, cTowerItemAppliedString, type),
                                                cStatSaveOption_Profile);
    }
    for (const SpecialWeaponDescription* weapon : GetSpecialWeapons())
        gpStatsManager->SetNamedStatSaveOptions(
            MakeStatString(cNumString, cSpecialWeaponFiredString, weapon->mTypeName), 0);
}

// The start of a mission.

void GameStats::OnMissionActivated() {
    mTrackedMissionTime = mSecondAccumulator = 0.0f;
    // Both resets must come before mLoadedCheckpoints is cleared, because they use it to find the
    // checkpoint lists to empty.
    ResetPlayerStats(1);
    ResetPlayerStats(2);
    mLoadedCheckpoints.clear();
}

void GameStats::ResetPlayerStats(u32 player) const {
    const auto clear = [player](const auto&... parts) {
        gpStatsManager->ClearNamedStatArray(player, MakeStatString(parts...));
    };
    for (const KZStat stat : cMissionStats)
        gpStatsManager->SetStatValue(player, stat, 0.0f);
    // This is a minimum, so it starts as missing; starting at 0, it could not be beaten by a later
    // time.
    gpStatsManager->SetStatValue(player, KZStat::PowerCoreFreedMinTimeToExit, cMissingStat);
    // These names end in ids, types or numbers, so they are matched by pattern. They are set to 0,
    // not removed, which is why CountStartedWaves has to stop at zeros. Resetting the counted
    // amounts lets the new mission add its figures from nothing.
    for (const char* token : {cCountedString, cItemString, cTowerItemAppliedString, cMobWaveString})
        gpStatsManager->SetNamedStatsMatching(player, MakeStatString(token, "*"), 0.0f);
    for (const char* name : cPlainLists)
        clear(name);
    for (const i32 checkpoint : mLoadedCheckpoints)
        clear(cCheckpointPreLoadString, checkpoint);

    for (const MobDescription* mob :
         gMobSystem ? gMobSystem->GetMobDescriptions() : KZArray<MobDescription*>()) {
        for (const char* token : {cCoreExitedString, cCoreStolenString, cMobBossDeathString})
            clear(token, mob->mMobName);
    }
    const KZArray<BoostTowerDescription*> boostTowers = GetBoostTowers();
    for (const auto& [type, level] : GetTowerKinds()) {
        clear(cTowerTypeBuiltString, type, level);
        clear(cTowerTypeSoldString, type, level);
        for (const BoostTowerDescription* boostTower : boostTowers) {
            // Boosts are listed by tower type, level and the file name of the aura, so each
            // combination has a list to clear. An empty aura reference has no name and is skipped.
            for (const BoostAuraReference* aura : boostTower->mBoostAuras) {
                if (aura)
                    clear(cBoostUpgradeAppliedString, type, level, KZFileName(aura->mAura).GetFileName());
            }
        }
    }
    for (const SpecialWeaponDescription* weapon : GetSpecialWeapons()) {
        clear(cSpecialWeaponFiredString, weapon->mTypeName);
        clear(cSpecialWeaponKillsString, weapon->mTypeName);
        gpStatsManager->SetNamedStatValue(
            player, MakeStatString(cNumString, cSpecialWeaponFiredString, weapon->mTypeName), 0.0f);
    }
}

void GameStats::OnPlayingStarted() {
    KZArray<ItemDescription*> items;
    if (gItemSystem)
        gItemSystem->GetActiveItemDescriptions(GetLocalPlayerId(), &items);
    // Marks the active items with 1. The reset in OnMissionActivated has to run before this, or it
    // would wipe the marks; it also removes those of items from earlier missions.
    for (const ItemDescription* item : items)
        gpStatsManager->SetNamedStatValue(1, MakeStatString(cItemString, item->mId), 1.0f);
    // Done for the missions of the menus, whether played or not; AccumulateTotals registers the
    // current one as well.
    if (gpGameMenus) {
        for (const MissionDescription* mission : gpGameMenus->GetMissionDescriptions())
            RegisterMissionSaveOptions(mission->mName);
    }
}

void GameStats::FixedUpdate(f32 deltaTime) {
    // A checkpoint sets the mission's clock back.
    mTrackedMissionTime = std::min(mTrackedMissionTime, GetMissionTime() + deltaTime);
    // While the mission's clock stands still, no speed is sampled. If a checkpoint sets the clock
    // from 100 back to 60, the tracked time drops to 60 plus one step, and sampling goes on once
    // the clock has passed that.
    if (mTrackedMissionTime >= GetMissionTime())
        return;
    mTrackedMissionTime += deltaTime;
    // Takes one sample per full second and carries the rest over: 0.99 plus a step of 0.02 gives a
    // sample and leaves 0.01. A step of several seconds would add several samples.
    for (mSecondAccumulator += deltaTime; mSecondAccumulator >= 1.0f; mSecondAccumulator -= 1.0f)
        gpStatsManager->AppendNamedStatArrayValue(1, cGameSpeedString, gTimeScale);
}

// The end of a mission.

void GameStats::OnMissionEnded() {
    // The order matters: the streaks and totals have to be final before they are uploaded and
    // before the achievements are judged by them.
    UpdateGameSpeedStreaks();
    AccumulateTotals();
    if (gpOnlineManager && gpOnlineManager->GetStats()) {
        gpOnlineManager->GetStats()->UploadStats();
        gpOnlineManager->GetAchievements()->Evaluate();
    }
    if (gpGameSession) {
        DumpStats();
        gpStatsManager->DumpStats(IsMatch() ? ~0u : 1);
    }
}

// Marks the present values as already counted, since the loss has added them to the totals. With
// 30 towers built at the loss and 45 at the next end, AccumulateTotals then adds 15 instead of 45.
// It has to run while the statistics still hold the values that were added.
void GameStats::OnLostMissionResumed() const {
    ForEachTotal([](const auto&, const KZString& counted, f32 value) {
        gpStatsManager->SetNamedStatValue(1, counted, value);
    });
}

void GameStats::LimitWhatTheHostReported() const {
    // The authority produces its own figures, so there is nothing to limit.
    if (IsAuthority())
        return;
    // After 600 seconds the allowance covers 660, so the score may reach 250 * 660 = 165000.
    const f32 seconds = GetMissionTime() + 60.0f; // so that a short match may begin well
    for (const auto& [stat, mostPerSecond] : cMostPerSecond) {
        // Both players' figures come from the host. Negative values are raised to 0. The limits
        // reach the totals and uploads only if this runs before OnMissionEnded.
        for (const u32 player : {1u, 2u})
            gpStatsManager->SetStatValue(player, stat,
                                         KZClamp(GetStat(player, stat), 0.0f, mostPerSecond * seconds));
    }
}

// A streak is the number of seconds for which the game ran at least that fast until the end.
void GameStats::UpdateGameSpeedStreaks() const {
    const KZArray<f32> speeds = gpStatsManager->GetNamedStatArray(1, cGameSpeedString);
    f32 speed = 2.0f;
    for (const KZStat stat : {KZStat::MaxGameSpeedStreakLength2x, KZStat::MaxGameSpeedStreakLength3x,
                              KZStat::MaxGameSpeedStreakLength4x, KZStat::MaxGameSpeedStreakLength5x}) {
        // Searches backwards for the last sample that was too slow; its distance from the end is
        // the streak. Speeds of 1, 3, 4, 4 give 3 for 2x and 3x, 2 for 4x and 0 for 5x. If no
        // sample is too slow, the whole list counts, and an empty list gives 0.
        const auto slower =
            std::find_if(speeds.rbegin(), speeds.rend(), [=](f32 sample) { return sample < speed; });
        gpStatsManager->SetStatValue(1, stat, static_cast<f32>(slower - speeds.rbegin()));
        // The required speed rises along with the list above, so the statistics have to stay in
        // ascending order.
        speed += 1.0f;
    }
}

void GameStats::AccumulateTotals() const {
    AddToStat(1, IsMatch() ? KZStat::TotalGamesPlayedMP : KZStat::TotalGamesPlayedSP, 1.0f);
    ForEachTotal([](const auto& total, const KZString& counted, f32 value) {
        // Adds the growth since the last count. A value that a checkpoint has set back below the
        // counted amount adds nothing, so a total does not shrink.
        if (const f32 old = GetStat(1, counted); value > old)
            AddToStat(1, total, value - old);
    });

    using Level = MissionCompletionLevel;
    const bool won = GetStat(1, KZStat::MissionWon) > 0.0f;
    // Tested from the best level down, so that a gold medal wins even if the lesser medals are
    // marked as earned too.
    const Level level = GetStat(1, KZStat::GoldMedalEarned) > 0.0f     ? Level::Gold
                        : GetStat(1, KZStat::SilverMedalEarned) > 0.0f ? Level::Silver
                        : GetStat(1, KZStat::BronzeMedalEarned) > 0.0f ? Level::Bronze
                        : won                                          ? Level::Won
                                                                       : Level::Lost;
    const KZString name = GetMissionName();
    RegisterMissionSaveOptions(name); // The menus do not list every mission that can be played.
    // Keeps the best result: winning without a medal (3) after an earlier gold (6) leaves 6.
    gpStatsManager->SetNamedStatValue(1, MakeStatString(cTotalString, cMissionCompletionLevelString, name),
                                      std::max(static_cast<f32>(level), GetMissionCompletionLevel(name)));

    // Without a tower system there would be no kinds to check, and both figures for having built
    // everything would come out as true.
    if (gTowerSystem)
        SetTowerFigures();
    i32 loads = 0;
    // The loads are listed per checkpoint, so the sizes are added up: lists of 3 and 1 entries
    // give 4.
    for (const i32 checkpoint : mLoadedCheckpoints)
        loads +=
            gpStatsManager->GetNamedStatArraySize(1, MakeStatString(cCheckpointPreLoadString, checkpoint));
    gpStatsManager->SetStatValue(1, KZStat::NumCheckpointLoads, static_cast<f32>(loads));
}

// Queries.

f32 GameStats::GetMissionCompletionLevel(const KZString& missionName) const {
    // The parts and their order have to match those in AccumulateTotals and
    // RegisterMissionSaveOptions, or the level is not found.
    return GetStat(1, MakeStatString(cTotalString, cMissionCompletionLevelString, missionName));
}

f32 GameStats::GetMissionSurvivedWavesTotal(const KZString& missionName) const {
    // Grows over repeated plays of the mission: surviving 7 waves and then 10 gives 17.
    // ForEachTotal supplies the name and the value.
    return GetStat(1, MakeStatString(cTotalString, cMobWaveString, missionName));
}

i32 GameStats::GetTowerBuiltCount(const KZString& towerType, u32 level) const {
    // The list that GetTowerBuildTimes returns has an entry per tower built, so its size is the
    // count for this mission.
    return gpStatsManager->GetNamedStatArraySize(1, MakeStatString(cTowerTypeBuiltString, towerType, level));
}

// Writes both results without a check, so neither pointer may be null. During a mission the total
// does not yet include that mission's items; AccumulateTotals adds them at the end.
void GameStats::GetTowerItemsApplied(const KZString& towerType, u32* inMission, u32* inTotal) const {
    const KZString name = MakeStatString(cTowerItemAppliedString, towerType);
    *inMission = static_cast<u32>(GetStat(1, name));
    *inTotal = static_cast<u32>(GetStat(1, MakeStatString(cTotalString, name)));
}

KZArray<f32> GameStats::GetTowerBuildTimes(u32 player, const KZString& towerType, u32 level) const {
    return gpStatsManager->GetNamedStatArray(player, MakeStatString(cTowerTypeBuiltString, towerType, level));
}

void GameStats::DumpStats() const {
// Pairs the name of a constant with its text, so the two cannot disagree in the log.
#define TOKEN(name) \
    { #name ":", name }
    constexpr std::pair<const char*, const char*> cTokens[] = {
        TOKEN(cMissionCompletionLevelString),
        TOKEN(cCoreExitedString),
        TOKEN(cCoreReturnedString),
        TOKEN(cCoreStolenString),
        TOKEN(cMobBossDeathString),
        TOKEN(cTowerTypeBuiltString),
        TOKEN(cTowerTypeSoldString),
        TOKEN(cTowerItemAppliedString),
        TOKEN(cBoostUpgradeAppliedString),
        TOKEN(cSpecialWeaponFiredString),
        TOKEN(cSpecialWeaponKillsString),
        TOKEN(cItemString),
        TOKEN(cMobWaveString),
        TOKEN(cGameSpeedString),
        TOKEN(cCheckpointPreLoadString),
        TOKEN(cHeatMapOnString),
        TOKEN(cHeatMapOffString),
        TOKEN(cPathVisibilityOnString),
        TOKEN(cPathVisibilityOffString),
        TOKEN(cPIPVisibilityOnString),
        TOKEN(cPIPVisibilityOffString),
        TOKEN(cPIPMinsizeOnString),
        TOKEN(cPIPMinSizeOffString),
        TOKEN(cCameraZoomInString),
        TOKEN(cCameraZoomOutString),
        TOKEN(cCameraRotateCWString),
        TOKEN(cCameraRotateCCWString),
    };
#undef TOKEN
    for (const char* line : {"GameStats::DumpStats():", "  Abreviated stat strings:", ""})
        KZLogPrintf(KZLogCategory::Stats, KZLogLevel::Verbose, "%s", line);
    // Prints a key to the short tokens that make up statistic names, since OnMissionEnded dumps
    // the statistics right after it.
    for (const auto& [label, token] : cTokens)
        KZLogPrintf(KZLogCategory::Stats, KZLogLevel::Verbose, "  %-31s%s", label, token);
    KZLogPrintf(KZLogCategory::Stats, KZLogLevel::Verbose, "%s", "");
}
