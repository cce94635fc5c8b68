/*
 * Installs the factories for the UI's list, font and scene classes, including the debug log
 * overlay, and for its manager.
 */
#include "engine/fileio/kzclasstypes.h"
#include "engine/ui/debuglogui.h"
#include "engine/ui/kzuilists.h"
#include "engine/ui/kzuimanagerscaleform.h"

void InstallUIFactories() {
    KZClassTypes::InstallFactories<KZUISceneListItem, KZUISceneList, KZUIFontMapping, KZUIFontListItem,
                                   KZUIFontList, KZUISceneScaleform, DebugLogUI>();
    KZClassTypes::InstallFactories<KZUIManagerScaleform>();
}
