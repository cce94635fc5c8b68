/*
 * Registers the classes of this folder with KZClassTypes, so that objects can be created by type.
 */
#include "engine/fileio/kzclasstypes.h"
#include "game/core/progress/achievementtasks.h"
#include "game/core/progress/gameleaderboards.h"
#include "game/core/progress/gamestats.h"
#include "game/core/progress/itemsystem.h"
#include "game/core/progress/scoresystem.h"
#include "game/core/progress/userprofile.h"

void InstallProgressFactories() {
    KZClassTypes::InstallFactories<GameLeaderboards, GameStats, ItemSystem, ScoreSystem, UserProfile>();
    // A new task has to be added here as well as declared. The list includes the base records and
    // the entries of the mission and tower lists.
    KZClassTypes::InstallFactories<
        SelectableMissionID, CurrentMissionAchievementTask, CompletedMissionsBaseAchievementTask,
        CompletedMissionsCompletedLevelAchievementTask, CompletedMissionsSurvivedWavesSumAchievementTask,
        AchievementSelectableTowerType, TowerBaseAchievementTask, MissionTowerUsageAchievementTask,
        TowerItemsAchievementTask, GameStatAchievementTask>();
}
