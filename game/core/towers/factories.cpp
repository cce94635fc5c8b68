#include "engine/fileio/kzclasstypes.h"

void InstallTowerFactories() {}
