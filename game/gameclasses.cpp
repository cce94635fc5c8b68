/*
 * Calls the installer of each listed folder in turn, then registers three more classes directly.
 * The installers are declared here by hand and not through headers, so each declaration must match
 * a definition in its folder, and a wrong name shows up only when the program is linked.
 */
#include "game/gameclasses.h"

#include "engine/fileio/kzclasstypes.h"
#include "game/assets/gameassetmanager.h"
#include "game/launcher/launchermode.h"
#include "game/toolmode/toolmode.h"

// Each folder lists its own classes in its factories.cpp.
void InstallDescriptionFactories();
void InstallGameGraphicsFactories();
void InstallBlockFactories();
void InstallRoadFactories();
void InstallWorldFactories();
void InstallPathFactories();
void InstallPowerCoreFactories();
void InstallMobFactories();
void InstallWeaponFactories();
void InstallTowerFactories();
void InstallControllerFactories();
void InstallMissionFactories();
void InstallProgressFactories();
void InstallGameUIFactories();
void InstallCameraFactories();
void InstallGameUtilityFactories();
void InstallGameplayModeFactories();
void InstallEditorModeFactories();
void InstallAssetViewerFactories();
void InstallExampleModeFactories();

// A new folder needs a declaration above and a call here. If the call is forgotten, the program
// still builds, but the classes of that folder are left without factories.
void InstallGameFactories() {
    InstallDescriptionFactories();
    InstallGameGraphicsFactories();
    InstallBlockFactories();
    InstallRoadFactories();
    InstallWorldFactories();
    InstallPathFactories();
    InstallPowerCoreFactories();
    InstallMobFactories();
    InstallWeaponFactories();
    InstallTowerFactories();
    InstallControllerFactories();
    InstallMissionFactories();
    InstallProgressFactories();
    InstallGameUIFactories();
    InstallCameraFactories();
    InstallGameUtilityFactories();
    InstallGameplayModeFactories();
    InstallEditorModeFactories();
    InstallAssetViewerFactories();
    InstallExampleModeFactories();
    // The classes of the folders that have no list of their own.
    KZClassTypes::InstallFactories<GameAssetManager, LauncherMode, ToolMode>();
}
