#include "engine/core/kzgameobject3d.h"
#include "engine/fileio/kzclasstypes.h"
#include "game/camera/cameraattachedtoobjectcomponent.h"
#include "game/camera/editormodecameracomponent.h"
#include "game/camera/flightsimcameracomponent.h"
#include "game/camera/gameplaymodecameracomponent.h"

void InstallCameraFactories() {
    KZClassTypes::InstallFactories<CameraAttachedToObjectComponent, EditorModeCameraComponent,
                                   FlightSimCameraComponent, GameplayModeCameraComponent>();
}
