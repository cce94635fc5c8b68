#include "engine/fileio/kzclasstypes.h"

void InstallMobFactories() {}
