#include "game/vorlune.h"

#include "game/assets/gameassetmanager.h"
#include "game/assetviewer/assetviewmode.h"
#include "game/audio/gameaudiocues.h"
#include "engine/audio/kzaudiomanager.h"
#include "game/editormode/editormode.h"
#include "game/examplemode/examplemode.h"
#include "game/gameplaymode/gameplaymode.h"
#include "game/gameplaymode/menumode.h"
#include "game/gamesystems.h"
#include "game/graphics/gamegraphicsmanager.h"
#include "game/launcher/launchermode.h"
#include "game/toolmode/toolmode.h"

KZGraphicsManager* Vorlune::CreateGraphicsManager() {
    return new GameGraphicsManager;
}

KZAssetManager* Vorlune::CreateAssetManager() {
    return new GameAssetManager;
}

KZApplicationMode* Vorlune::CreateMode(KZApplicationModeId id) {
    switch (id) {
        case KZApplicationModeId::Menu:
            return new MenuMode;
        case KZApplicationModeId::AssetView:
            return new AssetViewMode;
        case KZApplicationModeId::Editor:
            return new EditorMode;
        case KZApplicationModeId::Gameplay:
            return new GameplayMode;
        case KZApplicationModeId::Example:
            return new ExampleMode;
        case KZApplicationModeId::Launcher:
            return new LauncherMode;
        case KZApplicationModeId::Tool:
            return new ToolMode;
    }
    return nullptr;
}

void Vorlune::InitializeSystems(const KZManagerInitParams* /*params*/) {
    gpAudioManager->SetGameCueNames(GetGameAudioCueNames());
    InitializeGameSystems();
}

void Vorlune::ShutdownSystems() {
    // Unsaved changes of a level and the mission that is being played are saved, which needs the systems.
    if (auto* editor = dynamic_cast<EditorMode*>(gpGameManager->GetMode(KZApplicationModeId::Editor)))
        editor->KeepUnsavedLevel();
    if (KZApplicationMode* mode = gpGameManager->GetMode(KZApplicationModeId::Gameplay))
        mode->Reset();
    ShutdownGameSystems();
}
