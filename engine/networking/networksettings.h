#pragma once

// Which transport the network uses.

#include "engine/fileio/kzrecord.h"

struct NetworkSettings : KZSerializable {
    KZString mNetworkHostProvider; // "ENet", "Steam", "PS4Net" or "XboxOne"

    KZ_RECORD(NetworkSettings, KZSerializable, 0, 0xECA69F3B, mNetworkHostProvider)
};
