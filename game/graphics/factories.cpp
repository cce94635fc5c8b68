#include "engine/fileio/kzclasstypes.h"
#include "game/graphics/firstpersondrawable.h"
#include "game/graphics/markersettings.h"
#include "game/graphics/skysettings.h"

void InstallGameGraphicsFactories() {
    KZClassTypes::InstallFactories<MobHealthBarDescription, ReticleSettings, TowerRingSettings>();
    KZClassTypes::InstallFactories<SkySettings, CloudSettings>();
    KZClassTypes::InstallFactories<FirstPersonDrawable>();
}
