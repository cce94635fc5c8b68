#pragma once

// Offers a store and lobbies to a community over the network. Every connection is authenticated and encrypted. What one
// network address may use is limited, so that strangers cannot keep the players out. Used by one thread.

#include "host/online/lobbyhub.h"
#include "host/online/reportcounter.h"
#include "host/online/storethread.h"

namespace host::online {

struct ServerOptions {
    // Holds the database, the server's key, the item lists, and "publishers.txt": the ids of the users who may
    // publish content, one on each line.
    std::filesystem::path folder;
    std::string address = "0.0.0.0";
    u16 port = cDefaultServerPort; // 0 picks a free one

    // A player has one connection for the store, and another one while in a lobby.
    u32 maxConnections = 4000;
    u32 maxConnectionsPerAddress = 64;
    f64 requestsPerSecond = 100.0; // from one address; large ones count as several
    f64 bytesPerSecond = 2 << 20;  // from one address
    StorageLimits::Rules storage = {i64{8} << 30, i64{512} << 20};
};

class Server {
public:
    // Returns null after reporting the reason.
    static std::unique_ptr<Server> Start(const ServerOptions& options, const Reporter& reporter);
    ~Server();

    u16 GetPort() const;
    // Waits for a packet at most this long, and answers those that have arrived.
    void Serve(std::chrono::milliseconds wait);

private:
    using Clock = std::chrono::steady_clock;
    using ConnectionId = StoreThread::ConnectionId;

    // What is known about the peer at the same index of the ENet host.
    struct Place {
        Clock::time_point start, lastMessage; // unset while the place is free
        ConnectionId connection = 0;          // 0 if the store does not serve it
        bool isAuthenticated = false;         // by the store
    };

    explicit Server(const ServerOptions& options, const Reporter& reporter)
        : mOptions(options), mReports(reporter) {}
    bool Open();
    void HandleEvent(const ENetEvent& event);
    void HandleStoreEvent(const ENetEvent& event, Place* place);
    void SendReplies();
    void Drop(ENetPeer* peer);
    void FreePlace(ENetPeer* peer);
    void Sweep();
    void LimitPartialPackets();
    size_t CountConnections(u32 address) const;
    void LimitUnfinishedConnections();
    void MakeRoom(size_t count);
    f64 RateSilence(ENetPeer* peer) const;
    static int FilterDatagram(ENetHost* host, ENetEvent* event);
    const ENetPeer* FindSender() const;
    Place& GetPlace(const ENetPeer* peer) { return mPlaces[static_cast<size_t>(peer - mHost->peers)]; }

    static inline thread_local Server* sServing = nullptr; // ENet passes no context to its callbacks.

    ServerOptions mOptions;
    ReportCounter mReports;
    std::unique_ptr<Identity> mIdentity;
    std::unique_ptr<StoreThread> mStore;
    HostPointer mHost;
    std::optional<LobbyHub> mHub;
    std::vector<Place> mPlaces;
    std::map<ConnectionId, ENetPeer*> mStorePeers;
    ConnectionId mLastConnection = 0;
    // In bytes, for each address, and for each player in a lobby.
    std::map<std::pair<u32, u16>, Debt> mTraffic;
    Clock::time_point mNextSweep;
};

} // namespace host::online
