#pragma once

// The transport for games that begin in a lobby. The lobby's owner runs a game server with its own id. The
// other member reaches it with peer packets through the online client, and proves its identity with a ticket.
//
// A packet begins with a u32. Values below cFirstControlId are message types, and the rest are listed here.

#include "engine/networking/kznetworkhost.h"

namespace KZSteam {

constexpr u32 cFirstControlId = 0x110;

enum class Control : u32 {
    ServerSendInfo = 0x112, // u64 the server's id, u8 secure, char[128] name
    ServerFailAuthentication,
    ServerPassAuthentication,
    ServerExiting,
    ServerPingResponse,
    ServerKicking,
    ClientInitiateConnection = 0x306,
    ClientBeginAuthentication, // u32 the ticket's length, u8[1024] ticket, u64 reserved
    ClientLeavingServer,
    ClientPing,
};

// The data of a client's Disconnect event.
enum DisconnectReason : u32 { Replaced = 0, SessionFailed = 1, Kicked = 3, Refused = 4, ServerGone = 5 };

// Both return null without an online client. A client host without connections only serves a search.
std::unique_ptr<KZNetworkHost> CreateServerHost(u16 port, u32 peers);
std::unique_ptr<KZNetworkHost> CreateClientHost(u32 maxConnections);

} // namespace KZSteam
