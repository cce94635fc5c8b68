#include "engine/fileio/kzclasstypes.h"
#include "game/core/weapons/projectile.h"
#include "game/core/weapons/specialweapon.h"

void InstallWeaponFactories() {
    KZClassTypes::InstallFactories<Projectile, SpecialWeapon>();
}
