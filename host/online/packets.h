#pragma once

// The ENet helpers that both ends of a server connection use. Requests and responses travel reliably on
// channel 0, and a server answers in the order of the requests.

#include "host/online/protocol.h"

#include <enet/enet.h>

#include <memory>

namespace host::online {

constexpr u8 cRequestChannel = 0;
constexpr size_t cNumChannels = 2; // Only lobbies use the second, for unreliable packets.

struct ENetDeleter {
    void operator()(ENetHost* host) const { enet_host_destroy(host); }
    void operator()(ENetPacket* packet) const { enet_packet_destroy(packet); }
};
using HostPointer = std::unique_ptr<ENetHost, ENetDeleter>;
using PacketPointer = std::unique_ptr<ENetPacket, ENetDeleter>;

inline HostPointer CreateHost(const ENetAddress* address, size_t maxPeers) {
    HostPointer host(enet_host_create(address, maxPeers, cNumChannels, 0, 0));
    if (host)
        host->maximumPacketSize = host->maximumWaitingData = cMaxPacketSize;
    return host;
}

inline void SendPacket(ENetPeer* peer, std::string_view bytes, u8 channel = cRequestChannel) {
    ENetPacket* packet = enet_packet_create(bytes.data(), bytes.size(),
                                            channel == cRequestChannel ? ENET_PACKET_FLAG_RELIABLE : 0);
    if (packet && enet_peer_send(peer, channel, packet) != 0)
        enet_packet_destroy(packet);
}

inline std::string_view GetBytes(const ENetPacket& packet) {
    return {reinterpret_cast<const char*>(packet.data), packet.dataLength};
}

} // namespace host::online
