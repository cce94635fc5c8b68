#include "engine/fileio/kzclasstypes.h"

void InstallPathFactories() {}
