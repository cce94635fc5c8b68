#include "engine/fileio/kzclasstypes.h"
#include "game/utilities/curveeditor.h"
#include "game/utilities/curveeditorsettings.h"
#include "game/utilities/curvefollower.h"
#include "game/utilities/flycontroller.h"

void InstallGameUtilityFactories() {
    KZClassTypes::InstallFactories<CurveEditor, CurveEditorSettings, CurveFollower, FlyController>();
}
