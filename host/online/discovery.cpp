/*
 * Sends and receives lobby messages as UDP broadcasts on one fixed port. The constructor binds a
 * non-blocking socket, Broadcast sends one datagram to each address that GetBroadcastAddresses
 * finds, and Receive reads until it meets a message. A mark precedes the encoded message, so that
 * unrelated datagrams are dropped before decoding. If the port cannot be bound, the socket is -1
 * and every later send and receive fails.
 */
#include "host/online/discovery.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

namespace host::online {

namespace {

constexpr u16 cDiscoveryPort = 27410;
constexpr u32 cLoopbackBroadcast = 0x7FFFFFFF;
constexpr std::string_view cMark = "KZL1"; // ends with the protocol's version
constexpr u32 cMaxDatagrams = 4096;

sockaddr_in MakeAddress(u32 host) {
    return {AF_INET, htons(cDiscoveryPort), {host}, {}};
}

u32 GetHost(const sockaddr* address) {
    return reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr;
}

} // namespace

std::vector<u32> GetBroadcastAddresses() {
    std::vector<u32> addresses = {htonl(cLoopbackBroadcast)};
    ifaddrs* interfaces = nullptr;
    // Even without a list of interfaces, the loopback address remains, so copies on this machine
    // can still be reached.
    if (getifaddrs(&interfaces) != 0)
        return addresses;
    for (const ifaddrs* each = interfaces; each; each = each->ifa_next) {
        if (!each->ifa_addr || !each->ifa_netmask || each->ifa_addr->sa_family != AF_INET ||
            !(each->ifa_flags & IFF_UP) || !(each->ifa_flags & IFF_BROADCAST))
            continue;
        // An interface need not name its broadcast address, but always has one.
        const u32 address = GetHost(each->ifa_addr) | ~GetHost(each->ifa_netmask);
        if (!std::ranges::count(addresses, address))
            addresses.push_back(address);
    }
    freeifaddrs(interfaces);
    return addresses;
}

Discovery::Discovery() : mSocket(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {
    const int on = 1;
    // Must precede bind, or a second copy on this machine could not share the port.
    setsockopt(mSocket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    // Without this option, the system refuses to send to a broadcast address.
    setsockopt(mSocket, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
    const sockaddr_in address = MakeAddress(INADDR_ANY);
    if (bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        close(mSocket);
        mSocket = -1;
    }
}

Discovery::~Discovery() {
    if (mSocket >= 0)
        close(mSocket);
}

void Discovery::Broadcast(const LobbyMessage& message) const {
    const std::string bytes = std::string(cMark) + Encode(message);
    for (const u32 host : GetBroadcastAddresses()) {
        const sockaddr_in address = MakeAddress(host);
        sendto(mSocket, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&address),
               sizeof address);
    }
}

std::optional<LobbyMessage> Discovery::Receive(u32* sender) const {
    for (u32 i = 0; i < cMaxDatagrams; ++i) {
        char buffer[cMaxLobbyMessageSize];
        sockaddr_in address = {};
        socklen_t addressSize = sizeof address;
        const ssize_t size =
            recvfrom(mSocket, buffer, sizeof buffer, 0, reinterpret_cast<sockaddr*>(&address), &addressSize);
        // An empty queue also ends here, because the socket does not block.
        if (size < 0)
            return std::nullopt;
        *sender = address.sin_addr.s_addr;
        const std::string_view bytes(buffer, static_cast<size_t>(size));
        if (!bytes.starts_with(cMark))
            continue;
        if (std::optional<LobbyMessage> message = DecodeLobbyMessage(bytes.substr(cMark.size())))
            return message;
    }
    return std::nullopt;
}

} // namespace host::online
