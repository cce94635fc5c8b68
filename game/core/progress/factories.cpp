#include "engine/core/kzplaceholders.h"
#include "engine/fileio/kzclasstypes.h"

void InstallProgressFactories() {
    KZClassTypes::InstallFactories<UserProfile>();
}
