#include "engine/fileio/kzclasstypes.h"
#include "game/graphics/beamdrawable.h"
#include "game/graphics/firstpersondrawable.h"
#include "game/graphics/gamegraphicsmanager.h"
#include "game/graphics/lightningeffect.h"
#include "game/graphics/markersettings.h"
#include "game/graphics/reticledrawable.h"
#include "game/graphics/reticleobject.h"
#include "game/graphics/skyboxdrawable.h"
#include "game/graphics/skyplanedrawable.h"
#include "game/graphics/skysettings.h"

void InstallGameGraphicsFactories() {
    KZClassTypes::InstallFactories<MobHealthBarDescription, ReticleSettings, TowerRingSettings>();
    KZClassTypes::InstallFactories<SkySettings, CloudSettings, SkyBoxDrawable, SkyBoxMesh,
                                   SkyPlaneDrawable>();
    KZClassTypes::InstallFactories<BeamDrawable, LightningEffect, ReticleDrawable, ReticleMesh,
                                   ReticleObject>();
    KZClassTypes::InstallFactories<FirstPersonDrawable>();
    KZClassTypes::InstallFactories<GameGraphicsManager>();
}
