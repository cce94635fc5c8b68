/*
 * Registers the game's description records with KZClassTypes, the same class that
 * FindDescribedClass asks for a class by name. The one function is a run of InstallFactories calls
 * that take record classes as template arguments, which is why the headers that define them are
 * included below. The calls group related classes and pass nothing to each other. Nested records
 * and base classes are listed beside the records that use them.
 */
#include "engine/fileio/kzclasstypes.h"
#include "game/core/descriptions/behaviordescription.h"
#include "game/core/descriptions/blockdescription.h"
#include "game/core/descriptions/blocktransform.h"
#include "game/core/descriptions/camerasettings.h"
#include "game/core/descriptions/campaigndescription.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/descriptions/itemdescription.h"
#include "game/core/descriptions/loadoutdescription.h"
#include "game/core/descriptions/masterkeydescription.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/descriptions/missionevents.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/descriptions/mobdescription.h"
#include "game/core/descriptions/networkobjects.h"
#include "game/core/descriptions/projectiledescription.h"
#include "game/core/descriptions/roaddescription.h"
#include "game/core/descriptions/scoresystemsettings.h"
#include "game/core/descriptions/spawnevents.h"
#include "game/core/descriptions/specialweapondescription.h"
#include "game/core/descriptions/towercontrollerdescription.h"
#include "game/core/descriptions/towerdescription.h"

// Declaring a class with KZ_RECORD does not add it to these lists, so a new description class
// needs an entry here as well.
void InstallDescriptionFactories() {
    KZClassTypes::InstallFactories<BehaviorDescription, RegenerateBehaviorDescription,
                                   ChargeBehaviorDescription, DrawBeamBehaviorDescription>();
    KZClassTypes::InstallFactories<BlockDescription>();
    KZClassTypes::InstallFactories<BlockTransform, BlockTransformEvent, BlockTransformEditorData,
                                   BlockGroup>();
    KZClassTypes::InstallFactories<CameraZoomSettings, CameraActionSettings, GameCameraSettings,
                                   MissionCameraSettings>();
    KZClassTypes::InstallFactories<CampaignDescription, ChapterDescription>();
    // GameSettings holds the other two by value, yet they are registered in their own right.
    // ReticleSettings, which it owns in an array, is not installed by this function.
    KZClassTypes::InstallFactories<GameMusicSettings, GeneralGameSettings, GameSettings>();
    KZClassTypes::InstallFactories<ItemDescription, ItemSystemSettings>();
    KZClassTypes::InstallFactories<DifficultyDescription, LoadoutDescription, CommanderDescription>();
    // A MasterKeyDescription is little more than an array of owned MasterKeyEventDescription
    // records, so the element class is listed with its container.
    KZClassTypes::InstallFactories<MasterKeyEventDescription, MasterKeyDescription>();
    KZClassTypes::InstallFactories<MissionDescription>();
    // Covers the 24 classes of missionevents.h, with the three bases MissionScriptEvent,
    // WaitMissionEvent and ImmediateMissionEvent among them. Scripts own their events through the
    // type MissionScriptEvent, so the array type does not tell that an element is, say, a
    // WaitTimeMissionEvent. Each concrete class therefore has its own entry.
    KZClassTypes::InstallFactories<
        MissionScriptEvent, WaitMissionEvent, ImmediateMissionEvent, WaitTimeMissionEvent,
        WaitForTowerBuildMissionEvent, WaveMissionEvent, TriggerEventMissionEvent, PlaySoundMissionEvent,
        PlayPositionalSoundMissionEvent, PlayPositionalXYZSoundMissionEvent, SpawnParticlesMissionEvent,
        SpawnPositionParticlesMissionEvent, ModifyEnvironmentEffectMissionEvent,
        ModifyTowerAvailabilityMissionEvent, AllowSpecialWeaponMissionEvent, ModifySpecialWeaponMissionEvent,
        TriggerSpecialWeaponMissionEvent, ShowTutorialMissionEvent, ModifyPreferredHousingMissionEvent,
        BlockTransformMissionEvent, AnimationMissionEvent, BlockGroupAnimationBucketMissionEvent,
        BlockGroupParticleEffectMissionEvent, FollowCurveEvent>();
    // These are the containers for the events above: EventsDescription owns Event records and each
    // Event owns mission events, while MissionScriptDescription owns its mission events directly.
    KZClassTypes::InstallFactories<MissionScriptDescription, Event, EventsDescription>();
    // MobSubSpawnInfo is declared with KZ_PLAIN_RECORD, unlike the two classes beside it, but is
    // registered in the same way.
    KZClassTypes::InstallFactories<MobDescription, MobSubSpawnInfo, PowerCoreDescription>();
    KZClassTypes::InstallFactories<ProjectileDescription, ProjectileAuraDamageInfo>();
    KZClassTypes::InstallFactories<RoadSegment, RoadDescription>();
    KZClassTypes::InstallFactories<MountainClimber, ScoreSystemSettings>();
    KZClassTypes::InstallFactories<SpawnMobsEvent, SpawnGroundMobsEvent, SpawnFlyingMobsEvent,
                                   SpawnAmbientObjectsEvent, FormationScriptMarker, FormationScriptData>();
    KZClassTypes::InstallFactories<SpecialWeaponControllerDescription, TargetAlienControllerDescription,
                                   ResourceBlastControllerDescription, TeleportCoreControllerDescription,
                                   SpecialWeaponDescription>();
    KZClassTypes::InstallFactories<TowerControllerDescription, SingleTargetControllerDescription,
                                   ConeTargetControllerDescription, WeaponProjectileControllerDescription,
                                   TeslaLightningControllerSpecialMobHitEventData,
                                   TeslaLightningControllerDescription, CircleTargetControllerDescription,
                                   ConcussionControllerDescription, TemporalControllerDescription>();
    // SelectableTowerType is the element class of MissionDescription::mTowerTypes.
    KZClassTypes::InstallFactories<TowerDescription, BoostAuraReference, BoostTowerDescription,
                                   SelectableTowerType, TowerAvailabilityData>();
    KZClassTypes::InstallFactories<MobNetworkObject, PowerCoreNetworkObject, ScoreSystemNetworkObject>();
}
