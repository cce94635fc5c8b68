#include "engine/fileio/kzclasstypes.h"

void InstallCameraFactories() {}
