#include "engine/fileio/kzclasstypes.h"

void InstallWeaponFactories() {}
