#include "engine/fileio/kzclasstypes.h"

void InstallGameUIFactories() {}
