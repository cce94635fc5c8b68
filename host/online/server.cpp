#include "host/online/server.h"

#include <charconv>
#include <fstream>
#include <utility>

namespace host::online {

namespace {

using namespace std::chrono_literals;

constexpr auto cAuthenticationTimeout = 10s;
constexpr f64 cBurstSeconds = 4.0;
constexpr f64 cBytesPerRequest = 32 << 10;
constexpr u32 cMaxEventsPerCall = 1024;

std::optional<std::set<UserId>> ReadPublishers(const std::filesystem::path& path, const Reporter& reporter) {
    std::set<UserId> publishers;
    std::ifstream file(path);
    for (std::string word; file >> word;) {
        UserId id = 0;
        const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), id);
        if (error != std::errc() || end != word.data() + word.size()) {
            reporter(path.string() + ": \"" + word + "\" is not a user id.");
            return std::nullopt;
        }
        publishers.insert(id);
    }
    return publishers;
}

} // namespace

std::unique_ptr<Server> Server::Start(const ServerOptions& options, const Reporter& reporter) {
    std::error_code error;
    std::filesystem::create_directories(options.folder, error);
    std::unique_ptr<Server> server(new Server);
    server->mRequestsPerSecond = options.requestsPerSecond;
    server->mIdentity = Identity::Acquire(options.folder, "server", reporter, 1);
    if (!server->mIdentity)
        return nullptr;

    StoreRules rules;
    rules.publishers = ReadPublishers(options.folder / "publishers.txt", reporter);
    server->mDatabase = Database::Open(options.folder / "server.db", reporter);
    if (!rules.publishers || !server->mDatabase)
        return nullptr;
    server->mStore.emplace(server->mDatabase.get(), options.folder, rules);

    ENetAddress address = {ENET_HOST_ANY, options.port};
    if (enet_address_set_host_ip(&address, options.address.c_str()) == 0)
        server->mHost = CreateHost(&address, options.maxClients);
    if (!server->mHost) {
        reporter("The server cannot listen on " + options.address + ", UDP port " +
                 std::to_string(options.port) + ".");
        return nullptr;
    }
    server->mHost->duplicatePeers = options.maxClientsPerAddress;
    server->mHub.emplace(server->mIdentity.get());
    return server;
}

Server::~Server() {
    for (const auto& [peer, connection] : mConnections)
        enet_peer_disconnect_now(peer, 0);
}

u16 Server::GetPort() const {
    return mHost->address.port;
}

void Server::Serve(std::chrono::milliseconds wait) {
    ENetEvent event;
    auto timeout = static_cast<u32>(wait.count());
    for (u32 i = 0; i < cMaxEventsPerCall && enet_host_service(mHost.get(), &event, timeout) > 0; ++i) {
        HandleEvent(event);
        timeout = 0;
    }
    mHub->Update();
    enet_host_flush(mHost.get());
    DropUnauthenticated();
}

void Server::HandleEvent(const ENetEvent& event) {
    if (mHub->HandleEvent(event))
        return;
    if (event.type != ENET_EVENT_TYPE_RECEIVE) {
        mConnections.erase(event.peer);
        if (event.type == ENET_EVENT_TYPE_CONNECT)
            mConnections.try_emplace(event.peer, mIdentity.get());
        return;
    }
    const PacketPointer packet(event.packet);
    const auto found = mConnections.find(event.peer);
    if (found == mConnections.end() || Receive(event.peer, &found->second, GetBytes(*packet)))
        return;
    enet_peer_disconnect_now(event.peer, 0);
    mConnections.erase(found);
}

// Returns false if the peer has broken the protocol.
bool Server::Receive(ENetPeer* peer, Connection* connection, std::string_view packet) {
    Session& session = connection->session;
    if (!session.HasKeys()) {
        SendPacket(peer, session.GetGreeting());
        return session.AcceptGreeting(packet);
    }
    const std::optional<std::string> message = session.Open(cRequestChannel, packet);
    const std::optional<Request> request = message ? DecodeRequest(*message) : std::nullopt;
    if (!request)
        return false;
    if (!connection->user)
        connection->user = GetUserIdOfKey(session.GetPeerKey());

    const auto now = Clock::now();
    const std::chrono::duration<f64> idle = now - std::exchange(connection->lastRequest, now);
    connection->debt = std::max(connection->debt - idle.count() * mRequestsPerSecond, 0.0);
    const bool isTooFast = connection->debt > cBurstSeconds * mRequestsPerSecond;

    const std::string response =
        Encode(isTooFast ? Status::Busy : mStore->Answer(connection->user, *request));
    if (!isTooFast)
        connection->debt += 1.0 + static_cast<f64>(packet.size() + response.size()) / cBytesPerRequest;
    SendPacket(peer, session.Seal(cRequestChannel, response));
    return true;
}

void Server::DropUnauthenticated() {
    const auto now = Clock::now();
    if (now < mNextSweep)
        return;
    mNextSweep = now + 1s;
    std::erase_if(mConnections, [&](const auto& entry) {
        const bool isOverdue = !entry.second.user && now - entry.second.lastRequest > cAuthenticationTimeout;
        if (isOverdue)
            enet_peer_disconnect_now(entry.first, 0);
        return isOverdue;
    });
}

} // namespace host::online
