#include "engine/fileio/kzclasstypes.h"

void InstallPowerCoreFactories() {}
