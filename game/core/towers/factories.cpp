#include "engine/fileio/kzclasstypes.h"
#include "game/core/towers/boosttower.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"

void InstallTowerFactories() {
    KZClassTypes::InstallFactories<Tower, BoostTower, TowerSystem>();
}
