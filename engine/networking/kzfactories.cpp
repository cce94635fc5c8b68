#include "engine/fileio/kzclasstypes.h"
#include "engine/networking/kzenetgamesearch.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kznetworkmanager.h"
#include "engine/networking/kznetworkobject.h"
#include "engine/networking/kzsteamgamesearch.h"
#include "engine/networking/networksettings.h"

void InstallNetworkingFactories() {
    KZClassTypes::InstallFactories<NetworkSettings>();
    KZClassTypes::InstallFactories<KZNetworkGame, KZNetworkManager, KZSteamGameSearch, KZNetworkObject,
                                   KZENetGameSearch>();
}
