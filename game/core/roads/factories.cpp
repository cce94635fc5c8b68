#include "engine/fileio/kzclasstypes.h"

void InstallRoadFactories() {}
