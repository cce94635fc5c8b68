#pragma once

// The transport of direct play, of local networks and of the debug channel: UDP through ENet.

#include "engine/networking/kznetworkhost.h"

namespace KZENet {

// Once, before any host.
bool Initialize();
void Shutdown();

// Null when there can be no host, for one since another program has the port. Bandwidths are in bytes a
// second, 0 for no limit.
std::unique_ptr<KZNetworkHost> CreateServerHost(u16 port, u32 peers, u32 incoming, u32 outgoing,
                                                bool isLocalOnly = false);
std::unique_ptr<KZNetworkHost> CreateClientHost(u32 peers, u32 incoming, u32 outgoing);

} // namespace KZENet
