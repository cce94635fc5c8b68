#pragma once

// What achievements can ask for.

#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"
#include "engine/online/kzachievementdescription.h"

KZ_ENUM(MissionPlayMode, u8, Any, SinglePlayer, TwoPlayers, OfflineTwoPlayers);
KZ_ENUM(MissionCompletionLevel, u8, Lost = 2, Won = 3, Bronze = 4, Silver = 5, Gold = 6);
KZ_ENUM(CompareOperator, u8, Less, LessOrEqual, Equal, GreaterOrEqual, Greater);

struct SelectableMissionID : KZSerializable {
    KZString mMissionId;

    KZ_RECORD(SelectableMissionID, KZSerializable, 0, 0x9FCC963B, mMissionId)
};

struct CurrentMissionAchievementTask : KZAchievementTask {
    MissionCompletionLevel mGoalCompletionLevel{};
    KZArray<KZOwned<SelectableMissionID>> mMissionIds;
    MissionPlayMode mMissionPlayMode{}; // counts when no missions are listed

    KZ_RECORD(CurrentMissionAchievementTask, KZAchievementTask, 4, 0x7C468AEA, mGoalCompletionLevel,
              mMissionIds, mMissionPlayMode)
};

struct CompletedMissionsBaseAchievementTask : KZAchievementTask {
    KZArray<KZOwned<SelectableMissionID>> mMissionIds;
    MissionPlayMode mMissionPlayMode{};

    KZ_RECORD(CompletedMissionsBaseAchievementTask, KZAchievementTask, 4, 0x672932A9, mMissionIds,
              mMissionPlayMode)
};

struct CompletedMissionsCompletedLevelAchievementTask : CompletedMissionsBaseAchievementTask {
    MissionCompletionLevel mGoalCompletionLevel{};
    u32 mGoalMissionCount = 0;

    KZ_RECORD(CompletedMissionsCompletedLevelAchievementTask, CompletedMissionsBaseAchievementTask, 4,
              0xF4AFDAAA, mGoalCompletionLevel, mGoalMissionCount)
};

struct CompletedMissionsSurvivedWavesSumAchievementTask : CompletedMissionsBaseAchievementTask {
    u32 mGoalSurvivedWavesSum = 0;

    KZ_RECORD(CompletedMissionsSurvivedWavesSumAchievementTask, CompletedMissionsBaseAchievementTask, 4,
              0x18BEDAEF, mGoalSurvivedWavesSum)
};

struct AchievementSelectableTowerType : KZSerializable {
    KZString mTowerTypeName;

    KZ_RECORD(AchievementSelectableTowerType, KZSerializable, 0, 0xABF64E0D, mTowerTypeName)
};

struct TowerBaseAchievementTask : KZAchievementTask {
    bool mAllowOtherTowerTypes = false;
    KZArray<KZOwned<AchievementSelectableTowerType>> mTowerTypes;

    KZ_RECORD(TowerBaseAchievementTask, KZAchievementTask, 4, 0xEC7420C9, mAllowOtherTowerTypes, mTowerTypes)
};

struct MissionTowerUsageAchievementTask : TowerBaseAchievementTask {
    u32 mMaxTowerUpgradeAllowed = 0;
    u32 mMaxTowerUpgradeRequired = 0;

    KZ_RECORD(MissionTowerUsageAchievementTask, TowerBaseAchievementTask, 4, 0x85D800F4,
              mMaxTowerUpgradeAllowed, mMaxTowerUpgradeRequired)
};

struct TowerItemsAchievementTask : TowerBaseAchievementTask {
    u32 mLifetimeGoalMinTowersWithItemsApplied = 0;
    u32 mLifetimeGoalMinTowerTypesWithItemsApplied = 0;
    u32 mMissionGoalMinTowersWithItemsApplied = 0;
    u32 mMissionGoalMinTowerTypesWithItemsApplied = 0;

    KZ_RECORD(TowerItemsAchievementTask, TowerBaseAchievementTask, 4, 0x9E0DA1B4,
              mLifetimeGoalMinTowersWithItemsApplied, mLifetimeGoalMinTowerTypesWithItemsApplied,
              mMissionGoalMinTowersWithItemsApplied, mMissionGoalMinTowerTypesWithItemsApplied)
};

struct GameStatAchievementTask : KZAchievementTask {
    CompareOperator mCompareOperator{};
    f32 mGoalValue = 0.0f;
    KZArray<KZString> mStatNames; // whose values are added up

    KZ_RECORD(GameStatAchievementTask, KZAchievementTask, 4, 0x427B0AD7, mCompareOperator, mGoalValue,
              mStatNames)
};
