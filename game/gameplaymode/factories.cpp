#include "engine/fileio/kzclasstypes.h"

void InstallGameplayModeFactories() {}
