#include "game/core/world/simulationstep.h"

#include "engine/core/auras/kzauracontainer.h"
#include "engine/core/auras/kzaurasystem.h"
#include "engine/core/kzgamemanager.h"
#include "engine/core/kzobjectmanager.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/towers/towersystem.h"

void FixedUpdateSimulation(f32 step) {
    gMobSystem->FixedUpdate(step);
    gPowerCoreSystem->Update(step);
    gpObjectManager->FixedUpdateGameObjects(step);
}

void UpdateSimulation(f32 deltaTime) {
    gMobSystem->Update(deltaTime);
    gPowerCoreSystem->Update(deltaTime);
    gTowerSystem->Update(deltaTime);
    gpObjectManager->UpdateGameObjects(deltaTime);
    gMobSystem->QueueAsyncUpdate();
    gPowerCoreSystem->QueueAsyncUpdate();
    gTowerSystem->QueueAsyncUpdate();
    gpAuraSystem->QueueAsyncUpdate();
}

void ClearSimulation() {
    // When the program ends, the systems go before the modes and take their objects with them.
    if (!gpGameManager || !gpGameManager->IsShuttingDown()) {
        gPowerCoreSystem->DespawnAllCores();
        gPowerCoreSystem->ResetCoreCounters();
        gTowerSystem->DestroyAllObjects();
        gMobSystem->DespawnAllMobs();
        gMobSystem->ClearSpawnGroups();
    }
    for (KZAuraContainer* container : KZAuraContainer::GetAll())
        gpObjectManager->AddToDeleteList(container);
    gpObjectManager->DeleteAllNetworkObjects();
}
