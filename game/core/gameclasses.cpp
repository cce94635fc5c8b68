/*
 * Registers the game's record classes with KZClassTypes, in one function that does nothing else.
 * Each call hands over a list of types as template arguments, so a misspelled name stops the
 * build, while a forgotten one goes unnoticed by the compiler. The function has to run before
 * anything asks the registry to create one of these classes. EventsSystem and MissionSystem are
 * not in these lists, because InstallMissionFactories registers them.
 */
#include "game/core/gameclasses.h"

#include "engine/core/kzplaceholders.h"
#include "engine/fileio/kzclasstypes.h"
#include "game/assetviewer/assetmodesettings.h"
#include "game/camera/camerasettings.h"
#include "game/core/achievementtasks.h"
#include "game/core/behaviordescription.h"
#include "game/core/blockdescription.h"
#include "game/core/blocktransform.h"
#include "game/core/campaigndescription.h"
#include "game/core/controllers/towercontrollerdescription.h"
#include "game/core/gamesettings.h"
#include "game/core/itemdescription.h"
#include "game/core/loadoutdescription.h"
#include "game/core/masterkeydescription.h"
#include "game/core/missiondescription.h"
#include "game/core/missionevents.h"
#include "game/core/missionscript.h"
#include "game/core/mobdescription.h"
#include "game/core/networkobjects.h"
#include "game/core/projectiledescription.h"
#include "game/core/roaddescription.h"
#include "game/core/scoresystemsettings.h"
#include "game/core/spawnevents.h"
#include "game/core/specialweapondescription.h"
#include "game/core/towerdescription.h"
#include "game/editormode/blockeditorproperties.h"
#include "game/editormode/editormodesettings.h"
#include "game/editormode/gameworldeditorproperties.h"
#include "game/graphics/markersettings.h"
#include "game/graphics/skysettings.h"
#include "game/utilities/curveeditorsettings.h"

// The classes of the game that can be made. A class joins when it exists.
void InstallGameFactories() {
    // The calls run in the same order as the game headers above, with about one call for each
    // header. Keeping to this order makes it easy to see whether the classes of a new header are
    // registered.
    KZClassTypes::InstallFactories<AssetModeSettings>();
    KZClassTypes::InstallFactories<CameraZoomSettings, CameraActionSettings, GameCameraSettings,
                                   MissionCameraSettings>();
    KZClassTypes::InstallFactories<
        SelectableMissionID, CurrentMissionAchievementTask, CompletedMissionsBaseAchievementTask,
        CompletedMissionsCompletedLevelAchievementTask, CompletedMissionsSurvivedWavesSumAchievementTask,
        AchievementSelectableTowerType, TowerBaseAchievementTask, MissionTowerUsageAchievementTask,
        TowerItemsAchievementTask, GameStatAchievementTask>();
    // C++ cannot list the classes that derive from a base, so registering BehaviorDescription does
    // not cover the more special behaviors. Each of them has to be named, here and in the other
    // groups.
    KZClassTypes::InstallFactories<BehaviorDescription, RegenerateBehaviorDescription,
                                   ChargeBehaviorDescription, DrawBeamBehaviorDescription>();
    KZClassTypes::InstallFactories<BlockDescription>();
    KZClassTypes::InstallFactories<BlockTransform, BlockTransformEvent, BlockTransformEditorData,
                                   BlockGroup>();
    KZClassTypes::InstallFactories<CampaignDescription, ChapterDescription>();
    // TowerDescription holds its weapons through pointers to TowerControllerDescription. The
    // pointer type does not tell which class to make, so each concrete controller that a file may
    // name needs an entry of its own.
    KZClassTypes::InstallFactories<TowerControllerDescription, SingleTargetControllerDescription,
                                   ConeTargetControllerDescription, WeaponProjectileControllerDescription,
                                   TeslaLightningControllerSpecialMobHitEventData,
                                   TeslaLightningControllerDescription, CircleTargetControllerDescription,
                                   ConcussionControllerDescription, TemporalControllerDescription>();
    KZClassTypes::InstallFactories<GameMusicSettings, GeneralGameSettings, GameSettings>();
    KZClassTypes::InstallFactories<ItemDescription, ItemSystemSettings>();
    KZClassTypes::InstallFactories<DifficultyDescription, LoadoutDescription, CommanderDescription>();
    KZClassTypes::InstallFactories<MasterKeyEventDescription, MasterKeyDescription>();
    KZClassTypes::InstallFactories<MissionDescription>();
    // Waiting and immediate events stand in the same list, because registration only says that a
    // class can be made. Where an event may be used is checked later: EventsSystem casts each step
    // to ImmediateMissionEvent and skips a step that is of another kind.
    KZClassTypes::InstallFactories<
        MissionScriptEvent, WaitMissionEvent, ImmediateMissionEvent, WaitTimeMissionEvent,
        WaitForTowerBuildMissionEvent, WaveMissionEvent, TriggerEventMissionEvent, PlaySoundMissionEvent,
        PlayPositionalSoundMissionEvent, PlayPositionalXYZSoundMissionEvent, SpawnParticlesMissionEvent,
        SpawnPositionParticlesMissionEvent, ModifyEnvironmentEffectMissionEvent,
        ModifyTowerAvailabilityMissionEvent, AllowSpecialWeaponMissionEvent, ModifySpecialWeaponMissionEvent,
        TriggerSpecialWeaponMissionEvent, ShowTutorialMissionEvent, ModifyPreferredHousingMissionEvent,
        BlockTransformMissionEvent, AnimationMissionEvent, BlockGroupAnimationBucketMissionEvent,
        BlockGroupParticleEffectMissionEvent, FollowCurveEvent>();
    // An events file needs all the levels of its content to be known: the EventsDescription at the
    // root, the Event entries in it, and the mission events that each entry runs. EventsSystem
    // reports a file whose root object is not an EventsDescription.
    KZClassTypes::InstallFactories<MissionScriptDescription, Event, EventsDescription>();
    KZClassTypes::InstallFactories<MobDescription, MobSubSpawnInfo, PowerCoreDescription>();
    KZClassTypes::InstallFactories<MobNetworkObject, PowerCoreNetworkObject, ScoreSystemNetworkObject>();
    KZClassTypes::InstallFactories<ProjectileDescription, ProjectileAuraDamageInfo>();
    KZClassTypes::InstallFactories<RoadSegment, RoadDescription>();
    KZClassTypes::InstallFactories<MountainClimber, ScoreSystemSettings>();
    // The ground and flying spawn events have an Execute like the mission events above, but are
    // registered here with the other spawn classes.
    KZClassTypes::InstallFactories<SpawnMobsEvent, SpawnGroundMobsEvent, SpawnFlyingMobsEvent,
                                   SpawnAmbientObjectsEvent, FormationScriptMarker, FormationScriptData>();
    KZClassTypes::InstallFactories<SpecialWeaponControllerDescription, TargetAlienControllerDescription,
                                   ResourceBlastControllerDescription, TeleportCoreControllerDescription,
                                   SpecialWeaponDescription>();
    // These are the five records of the tower description header. BoostTowerDescription owns
    // BoostAuraReference entries, so the two belong together.
    KZClassTypes::InstallFactories<TowerDescription, BoostAuraReference, BoostTowerDescription,
                                   SelectableTowerType, TowerAvailabilityData>();
    // The editor's property classes are registered without any build switch, so their headers are
    // needed wherever this function is compiled.
    KZClassTypes::InstallFactories<RoadEdgeEditorProperties, BlockParticleEffectEditorProperties,
                                   BlockEditorProperties, BuildableBlockEditorProperties,
                                   LightBlockEditorProperties, PowerCoreHousingBlockEditorProperties,
                                   RoadBlockEditorProperties, SpawnBlockEditorProperties,
                                   MultiBlockEditorProperties, MultiBlockSameIdEditorProperties>();
    KZClassTypes::InstallFactories<EditorModeSettings>();
    // KZMessageData_GameWorldProperties has the prefix of the message payloads, and is the only
    // class with it in these lists.
    KZClassTypes::InstallFactories<GameWorldEditorProperties, KZMessageData_GameWorldProperties>();
    KZClassTypes::InstallFactories<MobHealthBarDescription, ReticleSettings, TowerRingSettings>();
    KZClassTypes::InstallFactories<SkySettings, CloudSettings>();
    KZClassTypes::InstallFactories<CurveEditorSettings>();
    // None of the headers above is named after this class, so it arrives through one of them. Keep
    // that in mind before removing an include that seems unused.
    KZClassTypes::InstallFactories<UserProfile>();
}
