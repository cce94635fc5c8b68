#include "engine/fileio/kzclasstypes.h"

void InstallWorldFactories() {}
