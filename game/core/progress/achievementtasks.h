/*
 * Declares conditions as serializable records that hold nothing but their goals; Evaluate is const
 * and reads the progress from elsewhere. Two base records carry what several tasks share: a
 * mission list with a play mode as its fallback, and a tower list with a flag for the types
 * outside it. The derived records add the figures to reach. Missions and tower types are named by
 * strings, which have to match the names that the statistics are filed under.
 */
#pragma once

// What achievements can ask for. Tasks are judged when a mission ends, by the statistics of player 1.

#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"
#include "engine/online/kzachievementdescription.h"

KZ_ENUM(MissionPlayMode, u8, Any, SinglePlayer, TwoPlayers, OfflineTwoPlayers);
// The values rise with merit because GameStats stores the level as a number and keeps the larger
// one: Silver (5) after an earlier Gold (6) leaves 6.
KZ_ENUM(MissionCompletionLevel, u8, Lost = 2, Won = 3, Bronze = 4, Silver = 5, Gold = 6);
KZ_ENUM(CompareOperator, u8, Less, LessOrEqual, Equal, GreaterOrEqual, Greater);

// An entry of a mission list. It is a record of its own because the lists hold owned objects, not
// plain strings.
struct SelectableMissionID : KZSerializable {
    KZString mMissionId;

    KZ_RECORD(SelectableMissionID, KZSerializable, 0, 0x9FCC963B, mMissionId)
};

struct CurrentMissionAchievementTask : KZAchievementTask {
    MissionCompletionLevel mGoalCompletionLevel{};
    KZArray<KZOwned<SelectableMissionID>> mMissionIds;
    MissionPlayMode mMissionPlayMode{}; // applies when no missions are listed

    bool Evaluate() const override;

    KZ_RECORD(CurrentMissionAchievementTask, KZAchievementTask, 4, 0x7C468AEA, mGoalCompletionLevel,
              mMissionIds, mMissionPlayMode)
};

struct CompletedMissionsBaseAchievementTask : KZAchievementTask {
    KZArray<KZOwned<SelectableMissionID>> mMissionIds;
    MissionPlayMode mMissionPlayMode{};

    // The listed missions, or else all missions of the play mode.
    KZArray<KZString> GetMissionNames() const;

    KZ_RECORD(CompletedMissionsBaseAchievementTask, KZAchievementTask, 4, 0x672932A9, mMissionIds,
              mMissionPlayMode)
};

struct CompletedMissionsCompletedLevelAchievementTask : CompletedMissionsBaseAchievementTask {
    MissionCompletionLevel mGoalCompletionLevel{};
    u32 mGoalMissionCount = 0;

    bool Evaluate() const override;

    KZ_RECORD(CompletedMissionsCompletedLevelAchievementTask, CompletedMissionsBaseAchievementTask, 4,
              0xF4AFDAAA, mGoalCompletionLevel, mGoalMissionCount)
};

struct CompletedMissionsSurvivedWavesSumAchievementTask : CompletedMissionsBaseAchievementTask {
    u32 mGoalSurvivedWavesSum = 0;

    bool Evaluate() const override;

    KZ_RECORD(CompletedMissionsSurvivedWavesSumAchievementTask, CompletedMissionsBaseAchievementTask, 4,
              0x18BEDAEF, mGoalSurvivedWavesSum)
};

struct AchievementSelectableTowerType : KZSerializable {
    KZString mTowerTypeName;

    KZ_RECORD(AchievementSelectableTowerType, KZSerializable, 0, 0xABF64E0D, mTowerTypeName)
};

struct TowerBaseAchievementTask : KZAchievementTask {
    // With this set, a tower can be allowed without being listed, which is why CheckTowerType
    // reports the two answers separately.
    bool mAllowOtherTowerTypes = false;
    KZArray<KZOwned<AchievementSelectableTowerType>> mTowerTypes;

    // Returns whether towers of the type are allowed.
    bool CheckTowerType(const KZString& towerTypeName, bool* isListed) const;

    KZ_RECORD(TowerBaseAchievementTask, KZAchievementTask, 4, 0xEC7420C9, mAllowOtherTowerTypes, mTowerTypes)
};

struct MissionTowerUsageAchievementTask : TowerBaseAchievementTask {
    // Tower levels count from 0, so the defaults stand for towers without an upgrade.
    u32 mMaxTowerUpgradeAllowed = 0;
    u32 mMaxTowerUpgradeRequired = 0;

    // Met if the mission was played with the allowed towers only, and every listed tower reached the required level.
    bool Evaluate() const override;

    KZ_RECORD(MissionTowerUsageAchievementTask, TowerBaseAchievementTask, 4, 0x85D800F4,
              mMaxTowerUpgradeAllowed, mMaxTowerUpgradeRequired)
};

struct TowerItemsAchievementTask : TowerBaseAchievementTask {
    // GameStats::GetTowerItemsApplied supplies the figures for both pairs of goals: for a tower
    // type it gives the count of this mission and the lifetime total.
    u32 mLifetimeGoalMinTowersWithItemsApplied = 0;
    u32 mLifetimeGoalMinTowerTypesWithItemsApplied = 0;
    u32 mMissionGoalMinTowersWithItemsApplied = 0;
    u32 mMissionGoalMinTowerTypesWithItemsApplied = 0;

    bool Evaluate() const override;

    KZ_RECORD(TowerItemsAchievementTask, TowerBaseAchievementTask, 4, 0x9E0DA1B4,
              mLifetimeGoalMinTowersWithItemsApplied, mLifetimeGoalMinTowerTypesWithItemsApplied,
              mMissionGoalMinTowersWithItemsApplied, mMissionGoalMinTowerTypesWithItemsApplied)
};

struct GameStatAchievementTask : KZAchievementTask {
    CompareOperator mCompareOperator{};
    // Statistics are floats, so the goal is one too. Whole numbers stay exact up to 16777216,
    // which matters for Equal.
    f32 mGoalValue = 0.0f;
    KZArray<KZString> mStatNames; // their values are added up

    bool Evaluate() const override;
    bool IsValid() const override;
    bool Compare(f32 value) const;

    KZ_RECORD(GameStatAchievementTask, KZAchievementTask, 4, 0x427B0AD7, mCompareOperator, mGoalValue,
              mStatNames)
};
