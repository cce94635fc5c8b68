#include "engine/fileio/kzclasstypes.h"
#include "game/core/controllers/circletargetcontroller.h"
#include "game/core/controllers/specialweaponcontroller.h"
#include "game/core/controllers/teslalightningcontroller.h"
#include "game/core/controllers/weaponprojectilecontroller.h"

void InstallControllerFactories() {
    KZClassTypes::InstallFactories<TowerController, SingleTargetController, ConeTargetController,
                                   TeslaLightningController, WeaponProjectileController>();
    KZClassTypes::InstallFactories<CircleTargetController, ConcussionController, TemporalController>();
    KZClassTypes::InstallFactories<SpecialWeaponController, TargetAlienController, ResourceBlastController,
                                   TeleportCoreController>();
}
