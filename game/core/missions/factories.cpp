#include "engine/fileio/kzclasstypes.h"

void InstallMissionFactories() {}
