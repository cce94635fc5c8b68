#include "engine/fileio/kzclasstypes.h"

void InstallControllerFactories() {}
