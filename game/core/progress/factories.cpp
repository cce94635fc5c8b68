#include "engine/fileio/kzclasstypes.h"
#include "game/core/progress/userprofile.h"

void InstallProgressFactories() {
    KZClassTypes::InstallFactories<UserProfile>();
}
