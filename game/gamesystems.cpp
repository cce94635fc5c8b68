#include "game/gamesystems.h"

#include "engine/core/kzgamemanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/blocks/blockcontent.h"
#include "game/core/missions/eventssystem.h"
#include "game/core/mobs/mobsystem.h"
#include "game/core/paths/pathsystem.h"
#include "game/core/powercores/powercoresystem.h"
#include "game/core/progress/gamestats.h"
#include "game/core/progress/itemsystem.h"
#include "game/core/towers/towersystem.h"
#include "game/launcher/launchermode.h"
#include "game/networking/lobbyflow.h"
#include "game/windowicon.h"
#include "host/window/window.h"

namespace {

LobbyFlow* sLobbyFlow = nullptr;

template <class... Systems>
void Delete(Systems*&... systems) {
    (gpObjectManager->AddToDeleteList(std::exchange(systems, nullptr)), ...);
}

} // namespace

void InitializeGameSystems() {
    if (!gpCommandLineArgs->IsSpecified(KZOption::KioskMode) &&
        !gpCommandLineArgs->IsSpecified(KZOption::SkipLauncher) && LauncherMode::IsAvailable()) {
        // The launcher needs no descriptions, because the program restarts when the player leaves it.
        gpCommandLineArgs->SetValue(KZOption::VSync, "true");
        gpCommandLineArgs->SetSpecified(KZOption::IgnoreGameplayAssets, true);
        gpGameManager->SetPendingMode(KZApplicationModeId::Launcher);
    }

    gBlockContent = KZCreate<BlockContent>(); // Each level asks for its own blocks.
    gTowerSystem = KZCreate<TowerSystem>();
    gTowerSystem->LoadTowerAssets();
    gItemSystem = KZCreate<ItemSystem>();
    gItemSystem->LoadItemAssets();
    gMobSystem = KZCreate<MobSystem>();
    gMobSystem->RequireAssets();
    gPowerCoreSystem = KZCreate<PowerCoreSystem>();
    gPowerCoreSystem->RequireAssets();
    gEventsSystem = KZCreate<EventsSystem>();
    gPathSystem = KZCreate<PathSystem>();
    gGameStats = KZCreate<GameStats>();
    sLobbyFlow = KZCreate<LobbyFlow>();

    if (host::window::Window* window = gpGameManager->GetWindow())
        window->SetIcon(MakeWindowIcon());
}

void ShutdownGameSystems() {
    Delete(gBlockContent, gTowerSystem, gItemSystem, gMobSystem, gPowerCoreSystem, gEventsSystem, gPathSystem,
           gGameStats, sLobbyFlow);
}
