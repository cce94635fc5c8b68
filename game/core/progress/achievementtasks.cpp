/*
 * Decides whether achievement goals are met, from statistics, mission results and tower use. Each
 * Evaluate reads the current totals afresh and changes nothing, so it can be asked again at any
 * time. Tasks that lack the systems they read report false. The mission tasks work from a list of
 * missions or, if it is empty, from a play mode; the tower tasks share CheckTowerType to sort
 * listed types from others.
 */
#include "game/core/progress/achievementtasks.h"

#include "game/core/descriptions/missiondescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/progress/gamestats.h"
#include "game/core/progress/statnames.h"
#include "game/core/towers/towersystem.h"
#include "game/core/world/gamesession.h"

namespace {

// Any fits every mode; each other play mode fits only its own counterpart.
bool Matches(MissionPlayMode playMode, MultiplayerMode mode) {
    return playMode == MissionPlayMode::Any ||
           (playMode == MissionPlayMode::SinglePlayer && mode == MultiplayerMode::SinglePlayer) ||
           (playMode == MissionPlayMode::TwoPlayers && mode == MultiplayerMode::TwoPlayers) ||
           (playMode == MissionPlayMode::OfflineTwoPlayers && mode == MultiplayerMode::OfflineTwoPlayers);
}

} // namespace

// Statistics.

bool GameStatAchievementTask::IsValid() const {
    return gpStatsManager != nullptr;
}

bool GameStatAchievementTask::Evaluate() const {
    if (!gpStatsManager)
        return false;
    f32 sum = 0.0f;
    for (const KZString& name : mStatNames) {
        KZStat stat{};
        const bool hasId = KZStatsManager::GetStatIdByName(name.GetUtf8Ptr(), &stat);
        // Uses the id when the name has one and the manager holds that statistic, and otherwise
        // looks the value up by name.
        sum += hasId && gpStatsManager->HasStat(1, stat) ? GetStat(1, stat) : GetStat(1, name);
    }
    // The goal applies to the sum, not to each statistic: values of 4 and 6 meet a goal of 10.
    // Without names the sum is 0, which can still satisfy a Less goal.
    return Compare(sum);
}

bool GameStatAchievementTask::Compare(f32 value) const {
    constexpr f32 cTolerance = 0.001f;
    switch (mCompareOperator) {
        case CompareOperator::Less:
            return value < mGoalValue;
        case CompareOperator::LessOrEqual:
            return value <= mGoalValue;
        case CompareOperator::Equal:
            // Sums of floats are seldom exact. For a goal of 10, 9.9995 passes and 9.998 does not.
            return value >= mGoalValue - cTolerance && value <= mGoalValue + cTolerance;
        case CompareOperator::Greater:
            return value > mGoalValue;
        default:
            // At least the goal, which is also the rule for any operator not listed above.
            return value >= mGoalValue;
    }
}

// Missions.

bool CurrentMissionAchievementTask::Evaluate() const {
    const MissionDescription* mission = gpGameSession ? gpGameSession->GetMissionDescription() : nullptr;
    // The level is a minimum, so a better result also counts.
    if (!mission || GetStat(1, KZStat::MissionCompletionLevel) < static_cast<f32>(mGoalCompletionLevel))
        return false;
    // The play mode matters only when no missions are listed. A list with nothing but null entries
    // is not empty, so it matches no mission.
    if (mMissionIds.empty())
        return Matches(mMissionPlayMode, mission->mMultiplayerMode);
    return std::ranges::any_of(mMissionIds,
                               [&](const auto& id) { return id && id->mMissionId == mission->mName; });
}

KZArray<KZString> CompletedMissionsBaseAchievementTask::GetMissionNames() const {
    KZArray<KZString> names;
    for (const SelectableMissionID* id : mMissionIds) {
        if (id)
            names.push_back(id->mMissionId);
    }
    // Listed missions take precedence, and the play mode is then ignored. Without the menus there
    // are no descriptions to choose from, so the result is empty.
    if (!mMissionIds.empty() || !gpGameMenus)
        return names;
    for (const MissionDescription* mission : gpGameMenus->GetMissionDescriptions()) {
        if (Matches(mMissionPlayMode, mission->mMultiplayerMode))
            names.push_back(mission->mName);
    }
    return names;
}

bool CompletedMissionsCompletedLevelAchievementTask::Evaluate() const {
    const auto isCompleted = [this](const KZString& name) {
        return gGameStats &&
               gGameStats->GetMissionCompletionLevel(name) >= static_cast<f32>(mGoalCompletionLevel);
    };
    return GetSessionMissionSystem() &&
           std::ranges::count_if(GetMissionNames(), isCompleted) >= mGoalMissionCount;
}

bool CompletedMissionsSurvivedWavesSumAchievementTask::Evaluate() const {
    u32 sum = 0;
    for (const KZString& name : GetMissionNames())
        sum += gGameStats ? static_cast<u32>(gGameStats->GetMissionSurvivedWavesTotal(name)) : 0;
    return GetSessionMissionSystem() && sum >= mGoalSurvivedWavesSum;
}

// Towers.

bool TowerBaseAchievementTask::CheckTowerType(const KZString& towerTypeName, bool* isListed) const {
    *isListed = std::ranges::any_of(
        mTowerTypes, [&](const auto& type) { return type && type->mTowerTypeName == towerTypeName; });
    return *isListed || mAllowOtherTowerTypes;
}

// Checks a restriction on what was built, so a mission without any towers passes. Each description
// stands for one type at one upgrade level, and a single offending entry fails the task.
bool MissionTowerUsageAchievementTask::Evaluate() const {
    if (!gTowerSystem || !gGameStats)
        return false;
    for (const TowerDescription* tower : gTowerSystem->GetTowerDescriptions()) {
        const i32 built = gGameStats->GetTowerBuiltCount(tower->mTowerTypeName, tower->mUpgrade);
        // A tower that was not built cannot break a rule.
        if (built == 0)
            continue;
        bool isListed = false;
        // Fails for a type that is neither listed nor allowed, or for a listed type upgraded
        // beyond the limit. Other allowed types have no upgrade limit.
        if (!CheckTowerType(tower->mTowerTypeName, &isListed) ||
            (isListed && tower->mUpgrade > mMaxTowerUpgradeAllowed))
            return false;
        // Every listed tower must have reached the required upgrade. With 3 built at upgrade 0 and
        // a required upgrade of 2, the count for upgrade 2 must be 3 as well. A required upgrade
        // of 0 compares the count with itself and asks for nothing.
        if (isListed && tower->mUpgrade == 0 &&
            gGameStats->GetTowerBuiltCount(tower->mTowerTypeName, mMaxTowerUpgradeRequired) != built)
            return false;
    }
    return true;
}

bool TowerItemsAchievementTask::Evaluate() const {
    if (!gTowerSystem || !gGameStats)
        return false;
    // The mission goal comes first and the lifetime goal second, in the same order as the two
    // counts in applied.
    struct Goal {
        u32 mTypes, mTowers;
        u32 mTypesFound = 0, mTowersFound = 0;
    } goals[] = {{mMissionGoalMinTowerTypesWithItemsApplied, mMissionGoalMinTowersWithItemsApplied},
                 {mLifetimeGoalMinTowerTypesWithItemsApplied, mLifetimeGoalMinTowersWithItemsApplied}};

    KZArray<KZString> types;
    MissionSystem::GetAllTowers(&types);
    for (const KZString& type : types) {
        bool isListed = false;
        const bool isAllowed = CheckTowerType(type, &isListed);
        u32 applied[2] = {};
        gGameStats->GetTowerItemsApplied(type, &applied[0], &applied[1]);
        for (u32 i = 0; i < 2; ++i) {
            // Items on a type that is not allowed fail the task, but only for a goal that asks for
            // something. A goal with both minimums at 0 is switched off.
            if (!isAllowed && applied[i] > 0 && (goals[i].mTypes > 0 || goals[i].mTowers > 0))
                return false;
            // Only listed types add to a goal. With minimums of 2 types and 5 towers, counts of 3
            // and 2 on two listed types give 2 and 5, which is just enough.
            goals[i].mTypesFound += isListed && applied[i] > 0;
            goals[i].mTowersFound += isListed ? applied[i] : 0;
        }
    }
    // Both goals must be met; one that is switched off passes, as its minimums are 0.
    return std::ranges::all_of(goals, [](const Goal& goal) {
        return goal.mTypesFound >= goal.mTypes && goal.mTowersFound >= goal.mTowers;
    });
}
