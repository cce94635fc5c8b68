#pragma once

// A player's connection to a lobby hub, or the attempt to make one. Used by one thread.

#include "host/online/lobbychannel.h"
#include "host/online/serveraddress.h"

#include <functional>

namespace host::online {

class HubConnection {
public:
    using Receive = std::function<void(const LobbyMessage& message)>;

    // The hub must own the key with this id. If its address is not found soon, the connection counts as lost. The identity
    // must outlive it.
    HubConnection(AddressLookUp address, UserId hubId, const Identity* identity, const User& user);

    // Returns false once the connection is lost. The callback must not destroy it.
    bool Update(const Receive& receive);
    // Returns true once the hub has answered.
    bool IsReady() const { return mChannel && mChannel->HasKeys(); }
    // Messages wait until the connection is ready.
    void Send(const LobbyMessage& message);
    int GetSocket() const { return mHost ? mHost->socket : -1; }

private:
    bool Connect();

    AddressLookUp mAddress;
    std::chrono::steady_clock::time_point mStart = std::chrono::steady_clock::now();
    UserId mHubId;
    const Identity* mIdentity;
    HostPointer mHost;
    std::optional<LobbyChannel> mChannel; // declared after its host, so that it is destroyed first
    std::vector<LobbyMessage> mWaiting;
};

} // namespace host::online
