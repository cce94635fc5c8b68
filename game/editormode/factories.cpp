/*
 * Registers the factories of the editor's mode and of its settings class.
 */
#include "engine/fileio/kzclasstypes.h"
#include "game/editormode/editormode.h"
#include "game/editormode/editormodesettings.h"

void InstallEditorModeFactories() {
    KZClassTypes::InstallFactories<EditorMode, EditorModeSettings>();
}
