#pragma once

// The transport for direct games, local networks and the debug channel. It uses UDP through ENet.

#include "engine/networking/kznetworkhost.h"

namespace KZENet {

// Call this once before creating any host.
bool Initialize();
void Shutdown();

// These return null if the host cannot be created, for example because the port is in use. Bandwidths are in
// bytes per second, and 0 means no limit.
std::unique_ptr<KZNetworkHost> CreateServerHost(u16 port, u32 peers, u32 incoming, u32 outgoing,
                                                bool isLocalOnly = false);
std::unique_ptr<KZNetworkHost> CreateClientHost(u32 peers, u32 incoming, u32 outgoing);

} // namespace KZENet
