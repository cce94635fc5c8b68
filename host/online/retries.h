#pragma once

#include "host/types.h"

#include <enet/enet.h>

#include <algorithm>

namespace host::online {

// Makes ENet repeat lost packets after a tenth of a second at the soonest, and about a second at the latest. Call this
// several times a second. On its own, ENet repeats them after a few milliseconds on a fast network, which floods a
// server that is briefly busy. It also doubles the delay with each attempt, so that on a bad network some packets would
// come half a minute late.
inline void LimitRetryDelay(ENetPeer* peer) {
    constexpr u32 cLeastVariance = 25; // in milliseconds; ENet waits for the round trip and four times this
    peer->roundTripTimeVariance = std::max(peer->roundTripTimeVariance, cLeastVariance);
    const u32 longest = std::max(1000u, peer->roundTripTime + 4 * peer->roundTripTimeVariance);
    ENetList& commands = peer->sentReliableCommands;
    for (auto* node = enet_list_begin(&commands); node != enet_list_end(&commands);
         node = enet_list_next(node)) {
        u32& delay = reinterpret_cast<ENetOutgoingCommand*>(node)->roundTripTimeout;
        if (delay <= longest)
            continue;
        delay = longest;
        peer->nextTimeout = peer->host->serviceTime; // so that ENet looks at the delays again
    }
}

} // namespace host::online
