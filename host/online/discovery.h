#pragma once

// Lets the copies of the game on one machine or one local network hear each other. Nothing here is
// authenticated: a broadcast only tells where a hub is, and the hub decides who may enter. Used by one thread.

#include "host/online/lobbyprotocol.h"

namespace host::online {

// Returns the broadcast addresses of all active interfaces and of the loopback network, in network byte
// order. 255.255.255.255 cannot be used, because it fails without a default route.
std::vector<u32> GetBroadcastAddresses();

class Discovery {
public:
    Discovery();
    Discovery(const Discovery&) = delete;
    ~Discovery();

    // Every copy of the game receives the message, including this one, and possibly more than once.
    void Broadcast(const LobbyMessage& message) const;
    // Returns the next received message, and writes its sender's address in network byte order. Skips datagrams that
    // are not messages, but only so many in one call.
    std::optional<LobbyMessage> Receive(u32* sender) const;

private:
    int mSocket;
};

} // namespace host::online
