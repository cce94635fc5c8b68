#pragma once

// The address of a community's server, as the player writes it into "server.txt".

#include "host/types.h"

#include <enet/enet.h>

#include <future>
#include <optional>
#include <string>

namespace host::online {

// Returns the port of "host" or "host:port", or nothing if the text is neither.
std::optional<u16> ReadServerPort(const std::string& text);

// Empty if there is no such address.
using AddressLookUp = std::shared_future<std::optional<ENetAddress>>;

// Looks up "host" or "host:port" on a thread of its own, because that takes many seconds if no name server answers. Nobody
// has to wait for the result, not even the end of the program. Until it is there, further calls share the thread. This is
// thread-safe.
AddressLookUp LookUpServer(const std::string& text);

} // namespace host::online
