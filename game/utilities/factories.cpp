#include "engine/fileio/kzclasstypes.h"
#include "game/utilities/curveeditorsettings.h"

void InstallGameUtilityFactories() {
    KZClassTypes::InstallFactories<CurveEditorSettings>();
}
