#pragma once

// One end of the authenticated and encrypted connection between a player and a lobby hub. A player stays in a
// lobby for as long as the connection lasts.

#include "host/online/enettime.h"
#include "host/online/lobbyprotocol.h"
#include "host/online/packets.h"
#include "host/online/retries.h"
#include "host/online/session.h"

#include <chrono>

namespace host::online {

// The data of ENet's connect command that distinguishes a lobby connection from a store connection on the
// same port.
constexpr u32 cLobbyConnection = 0x314C5A4B;

class LobbyChannel {
public:
    LobbyChannel(ENetPeer* peer, const Identity* identity, Session::Role role);
    // Notifies the other end of the disconnection.
    ~LobbyChannel() { enet_peer_disconnect_now(mPeer, 0); }

    // Both ends call this when ENet has connected them.
    void Greet() { SendPacket(mPeer, mSession.GetGreeting()); }
    bool HasKeys() const { return mSession.HasKeys(); }
    // The peer has proven that it owns this key only once a message has been received.
    const PublicKey& GetPeerKey() const { return mSession.GetPeerKey(); }

    // Call this several times a second.
    void Update() { LimitRetryDelay(mPeer); }
    void Send(const LobbyMessage& message);
    // Returns nothing for the greeting, for a late unreliable packet, and for a packet that breaks the channel.
    std::optional<LobbyMessage> Receive(const ENetEvent& event);
    // Returns true if the other end has violated the protocol or has been silent for too long.
    bool IsBroken() const;

private:
    ENetPeer* mPeer;
    Session mSession;
    u32 mLastPacketTime = GetENetTime(); // or when the connection began
    bool mIsBroken = false;
};

} // namespace host::online
