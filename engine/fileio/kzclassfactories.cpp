/*
 * Installs a factory for each listed engine class, so that the class registry can make objects of
 * it. Each call of InstallFactories expands to one assignment per class, which stores a function
 * returning a new object in the record at the class's cClassIndex. The order of the calls and of
 * the names within them does not matter, because each class writes only its own record. This may
 * run before or after KZClassTypes::Create, as the sorted index points at the same records and
 * does not copy them.
 */
#include "engine/fileio/kzclasstypes.h"

#include "engine/assets/kzdataassets.h"
#include "engine/assets/kzdlcmanager.h"
#include "engine/assets/kzfeaturevectorasset.h"
#include "engine/assets/kzfontasset.h"
#include "engine/assets/kzgraphicsassets.h"
#include "engine/assets/kzpackfileasset.h"
#include "engine/assets/kzstringtableasset.h"
#include "engine/audio/kzaudiomanagermiles.h"
#include "engine/core/auras/kzaura.h"
#include "engine/core/auras/kzauracontainer.h"
#include "engine/core/gameobjecteditorproperties.h"
#include "engine/core/kzenginesettings.h"
#include "engine/core/kzgamecamera.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzpointofinterestsettings.h"
#include "engine/core/kzscriptmanager.h"
#include "engine/deviceio/kzcursorparams.h"
#include "engine/deviceio/kzgamepadfeedbacksettings.h"
#include "engine/deviceio/kzinputserializedbindings.h"
#include "engine/fileio/kzstream.h"
#include "engine/graphics/kzfogsettings.h"
#include "engine/graphics/kzgraphicssettings.h"
#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/lights/kzlightobjects.h"
#include "engine/graphics/lights/kzlightsettings.h"
#include "engine/graphics/models/kzanimationsettings.h"
#include "engine/graphics/models/kzmaterialdescription.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"
#include "engine/graphics/particleeffects/kzparticleeffectdata.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/graphics/primitives/kzdrawablelinelist.h"
#include "engine/graphics/primitives/kzquaddrawable.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kznetworkgamepayloads.h"
#include "engine/messages/kznetworkpayload.h"
#include "engine/messages/kzsettingspayloads.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/networking/networksettings.h"
#include "engine/online/kzachievementdescription.h"
#include "engine/online/kzleaderboarddescription.h"
#include "engine/online/kzremotestoragecontext.h"
#include "engine/online/steamdownloadablecontentmap.h"
#include "engine/terrainwrapper/biomedescription.h"
#include "engine/terrainwrapper/terrainsettings.h"
#include "engine/ui/kzuilists.h"
#include "engine/utilities/kzstringpair.h"
#include "engine/utilities/kzusersettings.h"

// The classes of the engine that can be made. A class joins when it exists.
void KZClassTypes::InstallEngineFactories() {
    // To add a class, give it a row in the class table, include its header above and name it in a
    // list. The factory uses new, so the class must be complete and not abstract, have a default
    // constructor and convert to KZTypedClass. A class that breaks one of these rules stops the
    // build.
    InstallFactories<KZBinaryDataAsset, KZLuaScriptAsset, KZXmlAsset, KZMapFileAsset, KZSerializedDataAsset,
                     KZBehaviorTreeAsset, KZFeatureVectorAsset, KZStringTableAsset, KZPackFileAsset>();
    // A class that is left out of the lists can still be found by hash or name, since its record
    // comes from the class table. Only NewInstance differs: it returns null, and asserts unless
    // the table marks the class as abstract.
    InstallFactories<KZEffectAsset, KZTextureAsset, KZTextureArrayAsset, KZCubeTextureAsset,
                     KZVolumeTextureAsset>();
    InstallFactories<KZFontAsset, KZDLCItem>();
    InstallFactories<KZAuraTriggerEffectDescription, KZAuraPersistentEffectDescription,
                     KZAuraParticleEffectDescription, KZAuraDescription, KZAuraReference>();
    // Installing a factory constructs nothing. The three audio managers can stand side by side
    // because an object is made only when its own factory is called.
    InstallFactories<KZAudioManagerMiles, KZAudioManagerNone, KZAudioManagerXact>();
    // Each class needs its own entry, even next to its base. A factory makes exactly the class
    // that is named, and a record without one does not fall back to the factory of its base.
    InstallFactories<KZComponent, KZScriptComponent, KZGameObject, KZGameObject3D, KZGameCamera>();
    InstallFactories<KZAura, KZAuraContainer>();
    // A list of one class works like a longer one. How the classes are divided among the calls has
    // no effect on the result.
    InstallFactories<GameObjectEditorProperties>();
    InstallFactories<KZAudioManagerSettings, KZEngineSettings>();
    InstallFactories<KZGlobalSettings>();
    InstallFactories<KZAudioEmitterSettings, KZPointOfInterestSettings, KZPlacementOfInterestSettings,
                     KZPlacedAudioCueSettings, KZPlacedSingleObjectSettings, KZPlacedParticleSystemSettings,
                     KZPlacedLightSettings, KZPlacedPointLightSettings, KZPlacedSpotLightSettings>();
    InstallFactories<KZCursorParams>();
    InstallFactories<KZGamepadFeedbackEventSettings, KZGamepadFeedbackSettings>();
    // KZUserManager reads its key bindings from a KZInputSerializedBindings object, whose list
    // holds KZInputSerializedBindingItem entries. The container and its items are separate
    // classes, so both are listed.
    InstallFactories<KZInputSerializedBindingItem, KZInputSerializedBindings>();
    // InstallFileIOFactories installs these two as well. Whichever call comes second replaces each
    // pointer with a function that does the same, so a repeated entry changes nothing.
    InstallFactories<KZSerializable, KZStream>();
    InstallFactories<KZVisualComponent, KZDrawableVisualComponent, KZSimpleVisualComponent,
                     KZGrannyVisualComponent>();
    // The registry keeps no pointer to the objects that its factories make. Whoever calls
    // NewInstance receives the pointer and has to see to its lifetime.
    InstallFactories<KZPointLightObject, KZSpotLightObject, KZDirectionalLightObject>();
    InstallFactories<KZDebugPrimitiveDrawable, KZDrawableLineList, KZQuadDrawable>();
    InstallFactories<KZFogSettings, KZGBufferFogSettings>();
    InstallFactories<KZAmbientOcclusionSettings, KZBloomSettings, KZShadowsSettings, KZGraphicsSettings>();
    InstallFactories<KZAmbientLightSettings, KZDirectionalLightSettings>();
    InstallFactories<KZAnimationSettings, KZAnimationBucketSettings, KZAnimationSettingsList>();
    InstallFactories<KZMaterialChannelDescription, KZMaterialDescription, KZMaterialListDescription>();
    InstallFactories<KZModelInstanceLOD, KZModelInstanceAttachedEffect, KZModelInstanceDescription>();
    InstallFactories<KZParticleEmitterData, KZParticleEffectData>();
    // A factory takes no arguments, so a payload made this way holds only what its default
    // constructor sets. Plain members without an initialiser have no defined value until the
    // caller or a reader fills them.
    InstallFactories<
        KZMessageData_MsgResults, KZMessageData_SpawnParticles, KZMessageData_ParticleSpawned,
        KZMessageData_SpawnParticleEffectAtPos, KZMessageData_PlayPositionalSound, KZMessageData_AudioPlayed,
        KZMessageData_PlayAndForgetSound, KZMessageData_PlayAndForgetPositionalSound, KZMessageData_PlayVideo,
        KZMessageData_ExecuteAnimation, KZMessageData_ExecuteBlockGroupAnimationFromBucket,
        KZMessageData_ExecuteBlockGroupParticleEffect, KZMessageData_ExecuteBlockParticleEffect>();
    InstallFactories<KZMessageData_PlayerState, KZMessageData_PositionEvent,
                     KZMessageData_MasterKeyEventActivation, KZMessageData_MissionEnded,
                     KZMessageData_DiscreteGestureEvent, KZMessageData_ContinuousGestureEvent,
                     KZMessageData_ChatMsg, KZMessageData_ChatEventMsg>();
    InstallFactories<KZMessageData_MobSpawn, KZMessageData_SpawnMobTeleportBeamAtPos,
                     KZMessageData_PathingUpdate, KZMessageData_MobDamaged, KZMessageData_MobHealed,
                     KZMessageData_MobDied, KZMessageData_MobReachedCoreHousing, KZMessageData_SpawnCores,
                     KZMessageData_AttachPowerCore, KZMessageData_CoreCapture>();
    // The stored functions capture nothing, which is what lets them convert to the plain function
    // pointer in the record.
    InstallFactories<KZMessageData_NetworkGameHostStatus, KZMessageData_NetworkGameVersionMismatch,
                     KZMessageData_NetworkGameSettings, KZMessageData_NetworkGameLoaded,
                     KZMessageData_NetworkGameState, KZMessageData_NetworkObjectSpawn,
                     KZMessageData_NetworkObjectUpdate>();
    InstallFactories<KZMessageData_NetworkBase, KZMessageData_PropagatedMessage>();
    InstallFactories<KZMessageData_AmbientLightSettings, KZMessageData_DirectionalLightSettings,
                     KZMessageData_FogSettings, KZMessageData_CursorParams,
                     KZMessageData_GameObjectProperties>();
    // The list is expanded at compile time. These ten names become ten assignments, with no loop
    // or lookup at run time.
    InstallFactories<KZMessageData_TowerSpawn, KZMessageData_TowerSell, KZMessageData_TowerId,
                     KZMessageData_TowerUIOverChanged, KZMessageData_PathSystemTowerData,
                     KZMessageData_BoostAuraSelect, KZMessageData_FireSpecialWeapon,
                     KZMessageData_TriggerSpecialWeapon, KZMessageData_SetProjectileInfo,
                     KZMessageData_AuraStack>();
    InstallFactories<NetworkSettings>();
    InstallFactories<KZAchievementTask, KZMetaAchievementTask, KZAchievementDescription>();
    InstallFactories<KZLeaderboardColumnDescription, KZLeaderboardDescription, KZLeaderboardDescriptions>();
    InstallFactories<KZRemoteStorageAsset, KZRemoteStorageContext>();
    InstallFactories<SteamDownloadableContentMap>();
    // The record is chosen by cClassIndex and not by name, so classes without the usual prefix
    // need no special treatment.
    InstallFactories<TerrainChannel, TDODescription, TDOLayerDescription, BiomeDescription>();
    InstallFactories<TerrainSettings, WaterSettings>();
    InstallFactories<KZUISceneListItem, KZUISceneList, KZUIFontMapping, KZUIFontListItem, KZUIFontList>();
    InstallFactories<KZStringPair>();
    // UserProfile, which KZUserManager::CreateUser looks up by name, is not among the engine's
    // classes. Its factory has to be installed separately, before the bindings finish loading and
    // the first user is created.
    InstallFactories<KZUserSetting, KZUserSettings>();
}
