#include "engine/fileio/kzclasstypes.h"

void InstallBlockFactories() {}
