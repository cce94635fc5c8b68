#include "engine/fileio/kzclasstypes.h"
#include "engine/messages/kzcursorparams.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzfogsettings.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzlightsettings.h"
#include "engine/messages/kzmessagehub.h"
#include "engine/messages/kzmessagemanager.h"
#include "engine/messages/kzmessagetarget.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kznetworkgamepayloads.h"
#include "engine/messages/kznetworkpayload.h"
#include "engine/messages/kzremotestoragecontext.h"
#include "engine/messages/kzsettingspayloads.h"
#include "engine/messages/kztowerpayloads.h"

void InstallMessageFactories() {
    KZClassTypes::InstallFactories<KZCursorParams>();
    KZClassTypes::InstallFactories<
        KZMessageData_MsgResults, KZMessageData_SpawnParticles, KZMessageData_ParticleSpawned,
        KZMessageData_SpawnParticleEffectAtPos, KZMessageData_PlayPositionalSound, KZMessageData_AudioPlayed,
        KZMessageData_PlayAndForgetSound, KZMessageData_PlayAndForgetPositionalSound, KZMessageData_PlayVideo,
        KZMessageData_ExecuteAnimation, KZMessageData_ExecuteBlockGroupAnimationFromBucket,
        KZMessageData_ExecuteBlockGroupParticleEffect, KZMessageData_ExecuteBlockParticleEffect>();
    KZClassTypes::InstallFactories<KZFogSettings, KZGBufferFogSettings>();
    KZClassTypes::InstallFactories<KZMessageData_PlayerState, KZMessageData_PositionEvent,
                                   KZMessageData_MasterKeyEventActivation, KZMessageData_MissionEnded,
                                   KZMessageData_DiscreteGestureEvent, KZMessageData_ContinuousGestureEvent,
                                   KZMessageData_ChatMsg, KZMessageData_ChatEventMsg>();
    KZClassTypes::InstallFactories<KZAmbientLightSettings, KZDirectionalLightSettings>();
    KZClassTypes::InstallFactories<KZMessageData_MobSpawn, KZMessageData_SpawnMobTeleportBeamAtPos,
                                   KZMessageData_PathingUpdate, KZMessageData_MobDamaged,
                                   KZMessageData_MobHealed, KZMessageData_MobDied,
                                   KZMessageData_MobReachedCoreHousing, KZMessageData_SpawnCores,
                                   KZMessageData_AttachPowerCore, KZMessageData_CoreCapture>();
    KZClassTypes::InstallFactories<
        KZMessageData_NetworkGameHostStatus, KZMessageData_NetworkGameVersionMismatch,
        KZMessageData_NetworkGameSettings, KZMessageData_NetworkGameLoaded, KZMessageData_NetworkGameState,
        KZMessageData_NetworkObjectSpawn, KZMessageData_NetworkObjectUpdate>();
    KZClassTypes::InstallFactories<KZMessageData_NetworkBase, KZMessageData_PropagatedMessage>();
    KZClassTypes::InstallFactories<KZRemoteStorageAsset, KZRemoteStorageContext>();
    KZClassTypes::InstallFactories<KZMessageData_AmbientLightSettings, KZMessageData_DirectionalLightSettings,
                                   KZMessageData_FogSettings, KZMessageData_CursorParams,
                                   KZMessageData_GameObjectProperties>();
    KZClassTypes::InstallFactories<KZMessageData_TowerSpawn, KZMessageData_TowerSell, KZMessageData_TowerId,
                                   KZMessageData_TowerUIOverChanged, KZMessageData_PathSystemTowerData,
                                   KZMessageData_BoostAuraSelect, KZMessageData_FireSpecialWeapon,
                                   KZMessageData_TriggerSpecialWeapon, KZMessageData_SetProjectileInfo,
                                   KZMessageData_AuraStack>();
    KZClassTypes::InstallFactories<KZGroup, KZMessageHub, KZMessageManager, KZMessageTarget>();
}
