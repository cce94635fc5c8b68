#include "engine/fileio/kzclasstypes.h"
#include "engine/ui/debuglogui.h"
#include "engine/ui/kzuilists.h"

void InstallUIFactories() {
    KZClassTypes::InstallFactories<KZUISceneListItem, KZUISceneList, KZUIFontMapping, KZUIFontListItem,
                                   KZUIFontList, KZUISceneScaleform, DebugLogUI>();
}
