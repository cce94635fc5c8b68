#include "engine/core/auras/kzaura.h"
#include "engine/core/auras/kzauracontainer.h"
#include "engine/core/auras/kzauradescription.h"
#include "engine/core/auras/kzaurapropertybag.h"
#include "engine/core/auras/kzaurasystem.h"
#include "engine/core/gameobjecteditorproperties.h"
#include "engine/core/kzcomponent.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzgameobject.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/core/kzmanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/core/kzpointofinterestsettings.h"
#include "engine/core/kzscriptmanager.h"
#include "engine/core/kzstatsmanager.h"
#include "engine/fileio/kzclasstypes.h"

void InstallCoreFactories() {
    KZClassTypes::InstallFactories<KZAura>();
    KZClassTypes::InstallFactories<KZAuraContainer>();
    KZClassTypes::InstallFactories<KZAuraTriggerEffectDescription, KZAuraPersistentEffectDescription,
                                   KZAuraParticleEffectDescription, KZAuraDescription, KZAuraReference>();
    KZClassTypes::InstallFactories<GameObjectEditorProperties>();
    KZClassTypes::InstallFactories<KZComponent>();
    KZClassTypes::InstallFactories<KZGameObject>();
    KZClassTypes::InstallFactories<KZGameObject3D>();
    KZClassTypes::InstallFactories<KZGlobalSettings>();
    KZClassTypes::InstallFactories<
        KZAudioEmitterSettings, KZPointOfInterestSettings, KZPlacementOfInterestSettings,
        KZPlacedAudioCueSettings, KZPlacedSingleObjectSettings, KZPlacedParticleSystemSettings,
        KZPlacedLightSettings, KZPlacedPointLightSettings, KZPlacedSpotLightSettings>();
    KZClassTypes::InstallFactories<KZScriptComponent>();
    KZClassTypes::InstallFactories<KZAuraPropertyBag, KZManager, KZStatsManager, KZObjectManager,
                                   KZAuraSystem, KZScriptManager>();
    KZClassTypes::sRecords[KZGameManager::cClassIndex].mFactory = []() -> KZTypedClass* {
        return new KZGameManager(nullptr);
    };
}
