#pragma once

// Offers a store and lobbies to a community over the network. Every connection is authenticated and encrypted, and the
// sizes and rates of its requests are limited. Used by one thread.

#include "host/online/lobbyhub.h"
#include "host/online/store.h"

#include <chrono>
#include <map>

namespace host::online {

struct ServerOptions {
    // Holds the database, the server's key, the item lists, and "publishers.txt": the ids of the users who may
    // publish content, one on each line.
    std::filesystem::path folder;
    std::string address = "0.0.0.0";
    u16 port = cDefaultServerPort; // 0 picks a free one
    u32 maxClients = 1024;
    u32 maxClientsPerAddress = 32;
    f64 requestsPerSecond = 100.0; // for one client; large requests count as several
};

class Server {
public:
    // Returns null after reporting the reason.
    static std::unique_ptr<Server> Start(const ServerOptions& options, const Reporter& reporter);
    ~Server();

    u16 GetPort() const;
    // Waits for a request at most this long, and answers those that have arrived.
    void Serve(std::chrono::milliseconds wait);

private:
    using Clock = std::chrono::steady_clock;

    struct Connection {
        explicit Connection(const Identity* identity) : session(identity, Session::Role::Server) {}

        Session session;
        UserId user = 0; // known once a sealed packet has been decrypted
        f64 debt = 0.0;  // the requests that still count against the rate limit
        Clock::time_point lastRequest = Clock::now();
    };

    Server() = default;
    void HandleEvent(const ENetEvent& event);
    bool Receive(ENetPeer* peer, Connection* connection, std::string_view packet);
    void DropUnauthenticated();

    f64 mRequestsPerSecond = 0.0;
    std::unique_ptr<Identity> mIdentity;
    std::unique_ptr<Database> mDatabase;
    std::optional<Store> mStore;
    HostPointer mHost;
    std::optional<LobbyHub> mHub;
    std::map<ENetPeer*, Connection> mConnections;
    Clock::time_point mNextSweep;
};

} // namespace host::online
