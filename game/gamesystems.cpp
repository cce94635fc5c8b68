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
#include "host/window/window.h"
#include "game/launcher/launchermode.h"
#include "game/networking/lobbyflow.h"

namespace {

LobbyFlow* sLobbyFlow = nullptr;

// Shows the beacon, enlarged so that the desktop can scale it down to any size.
void SetWindowIcon(host::window::Window& window) {
    constexpr const char* cRows[] = {
        " .............. ", ".......tt.......", "......tttt......", "b....tttttt....b",
        "bbbb..LLLL..bbbb", "bbbbbbLLLLbbbbbb", "bbbb..LLLL..bbbb", "b....mmmmmm....b",
        "......ssss......", "......ssss......", "......tttt......", ".....tttttt.....",
        ".....ssssss.....", ".....ssssss.....", "...mmmmmmmmmm...", " .............. ",
    };
    constexpr std::string_view cKeys = " .tLbms";
    constexpr u32 cColors[] = {0, 0xFF10161C, 0xFF2FB5A6, 0xFF9BE8FF, 0xFF3B5F6E, 0xFF8E8778, 0xFFD9C8A5};
    constexpr i32 cScale = 3, cSide = 16 * cScale;
    u32 pixels[cSide * cSide];
    for (i32 i = 0; i < cSide * cSide; ++i)
        pixels[i] = cColors[cKeys.find(cRows[i / cSide / cScale][i % cSide / cScale])];
    window.SetIcon(pixels, cSide);
}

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
        SetWindowIcon(*window);
}

void ShutdownGameSystems() {
    Delete(gBlockContent, gTowerSystem, gItemSystem, gMobSystem, gPowerCoreSystem, gEventsSystem, gPathSystem,
           gGameStats, sLobbyFlow);
}
