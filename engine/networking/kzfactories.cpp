#include "engine/fileio/kzclasstypes.h"
#include "engine/networking/networksettings.h"

void InstallNetworkingFactories() {
    KZClassTypes::InstallFactories<NetworkSettings>();
}
