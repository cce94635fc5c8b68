#include "host/online/server.h"

#include "host/online/enettime.h"
#include "host/online/textfile.h"

#include <poll.h>
#include <sys/socket.h>

#include <charconv>
#include <cstring>
#include <span>
#include <sstream>
#include <unordered_map>
#include <utility>

namespace host::online {

namespace {

using namespace std::chrono_literals;

constexpr auto cPatience = 1s; // An earlier server may still be ending.
constexpr auto cAuthenticationTimeout = 10s;
constexpr size_t cMaxUnfinishedOfAddress = 128;
constexpr u32 cMaxEventsPerCall = 1024;
constexpr int cReceiveBufferSize = 2 << 20;
constexpr auto cSweepInterval = 100ms;
// When fewer places than one in so many are free, connections that would hardly be missed make room.
constexpr size_t cReserve = 16;
constexpr f64 cLongestSilence = 60.0; // in seconds, for an address with one connection
constexpr f64 cStrangerWeight = 20.0;
constexpr f64 cPlayersShare = 0.125; // of the traffic that an address may cause
// The memory for packets that have arrived in part.
constexpr size_t cLeastPartialBytes = 64 << 10;
constexpr size_t cMaxPartialBytes = 64 * cMaxPacketSize;
constexpr size_t cMaxPartialBytesOfAddress = 4 * cMaxPacketSize;

std::optional<std::set<UserId>> ReadPublishers(const std::filesystem::path& path, const Reporter& reporter) {
    std::set<UserId> publishers;
    if (std::error_code error; !std::filesystem::exists(path, error))
        return publishers;
    std::string mistake;
    const std::optional<std::string> text = ReadTextFile(path, &mistake);
    if (!text) {
        reporter(path.string() + " cannot be read: " + mistake);
        return std::nullopt;
    }
    std::istringstream words(*text);
    for (std::string word; words >> word;) {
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

std::string GetIp(const ENetPeer& peer) {
    char text[16] = "";
    enet_address_get_host_ip(&peer.address, text, sizeof text);
    return text;
}

} // namespace

std::unique_ptr<Server> Server::Start(const ServerOptions& options, const Reporter& reporter) {
    std::unique_ptr<Server> server(new Server(options, reporter));
    return server->Open() ? std::move(server) : nullptr;
}

bool Server::Open() {
    const Reporter reporter = [this](const std::string& problem) { mReports.Report(problem); };
    const std::filesystem::path& folder = mOptions.folder;
    mIdentity =
        Identity::Acquire(folder, "server", reporter, 1,
                          [](const std::string&, Clock::duration waited) { return waited < cPatience; });
    if (!mIdentity)
        return false;
    if (mIdentity->IsTemporary()) {
        reporter(mIdentity->GetPath().string() +
                 " is damaged. Restore it from a backup. If there is none, move the file away to get a "
                 "new identity, which the players' games will not trust until they forget the old one.");
        return false;
    }

    StoreRules rules;
    rules.publishers = ReadPublishers(folder / "publishers.txt", reporter);
    std::unique_ptr<Database> database = Database::Open(folder / "server.db", reporter);
    // A change of nothing fails too if the file cannot be written.
    if (!rules.publishers || !database || !database->CheckIntegrity() ||
        !database->Run("DELETE FROM users WHERE id IS NULL"))
        return false;
    mStore = std::make_unique<StoreThread>(mIdentity.get(), std::move(database), folder, rules,
                                           mOptions.storage, mOptions.requestsPerSecond, reporter);

    ENetAddress address = {ENET_HOST_ANY, mOptions.port};
    if (enet_address_set_host_ip(&address, mOptions.address.c_str()) != 0) {
        reporter("\"" + mOptions.address + "\" is not an IPv4 address.");
        return false;
    }
    mHost = CreateHost(&address, mOptions.maxConnections);
    if (!mHost) {
        const char* reason = std::strerror(errno);
        reporter("The server cannot listen on " + mOptions.address + ", UDP port " +
                 std::to_string(mOptions.port) + ": " + reason + ".");
        return false;
    }
    // Many players send at the same moment. Only root may exceed the system's limit, net.core.rmem_max.
    const int size = cReceiveBufferSize;
    if (setsockopt(mHost->socket, SOL_SOCKET, SO_RCVBUFFORCE, &size, sizeof size) != 0)
        setsockopt(mHost->socket, SOL_SOCKET, SO_RCVBUF, &size, sizeof size);
    // Unfinished connections count here too. Twice as many can arrive before they are limited.
    mHost->duplicatePeers = mOptions.maxConnectionsPerAddress + 2 * cMaxUnfinishedOfAddress;
    mHost->intercept = FilterDatagram;
    mPlaces.resize(mHost->peerCount);
    mHub.emplace(mIdentity.get());
    return true;
}

Server::~Server() {
    for (const auto& [connection, peer] : mStorePeers)
        enet_peer_disconnect_now(peer, 0);
}

u16 Server::GetPort() const {
    return mHost->address.port;
}

void Server::Serve(std::chrono::milliseconds wait) {
    pollfd descriptors[] = {{mHost->socket, POLLIN, 0}, {mStore->GetWakeUp(), POLLIN, 0}};
    poll(descriptors, std::size(descriptors), static_cast<int>(wait.count()));
    SendReplies();
    sServing = this;
    ENetEvent event;
    for (u32 i = 0; i < cMaxEventsPerCall && ServiceHost(mHost.get(), &event) > 0; ++i)
        HandleEvent(event);
    mHub->Update();
    FlushHost(mHost.get());
    Sweep();
    mReports.Update();
}

// The packets of an address that sends too much are lost, which makes its senders slow down. Each player in a lobby has
// a small allowance of their own, so that a match goes on while others behind the same router upload files.
int Server::FilterDatagram(ENetHost* host, ENetEvent* /*event*/) {
    const ENetAddress& sender = host->receivedAddress;
    const ENetPeer* peer = sServing->FindSender();
    const bool isPlayer = peer && sServing->mHub->GetStanding(peer) != LobbyHub::Standing::Stranger;
    const f64 bytesPerSecond = sServing->mOptions.bytesPerSecond * (isPlayer ? cPlayersShare : 1.0);
    const std::pair key(sender.host, isPlayer ? sender.port : u16{0});
    Debt& debt = sServing->mTraffic.try_emplace(key, bytesPerSecond).first->second;
    const bool isTooMuch = debt.IsTooHigh();
    if (!isTooMuch)
        debt.Add(static_cast<f64>(host->receivedDataLength));
    return isTooMuch ? 1 : 0;
}

// Returns the connection that the received datagram names, if it comes from there.
const ENetPeer* Server::FindSender() const {
    constexpr u32 cPeerMask = 0xFFF; // in the first two bytes
    if (mHost->receivedDataLength < 2)
        return nullptr;
    const u32 index = (u32{mHost->receivedData[0]} << 8 | mHost->receivedData[1]) & cPeerMask;
    const ENetPeer* peer = index < mHost->peerCount ? &mHost->peers[index] : nullptr;
    return peer && peer->address.host == mHost->receivedAddress.host &&
                   peer->address.port == mHost->receivedAddress.port
               ? peer
               : nullptr;
}

void Server::HandleEvent(const ENetEvent& event) {
    Place& place = GetPlace(event.peer);
    if (event.type != ENET_EVENT_TYPE_RECEIVE)
        FreePlace(event.peer);
    place.lastMessage = Clock::now();
    if (event.type == ENET_EVENT_TYPE_CONNECT) {
        place.start = place.lastMessage;
        if (CountConnections(event.peer->address.host) > mOptions.maxConnectionsPerAddress) {
            mReports.Report(GetIp(*event.peer) + " has used up its " +
                            std::to_string(mOptions.maxConnectionsPerAddress) +
                            " connections, so another one is refused.");
            return Drop(event.peer);
        }
    }
    if (!mHub->HandleEvent(event))
        HandleStoreEvent(event, &place);
}

void Server::HandleStoreEvent(const ENetEvent& event, Place* place) {
    if (event.type == ENET_EVENT_TYPE_CONNECT) {
        place->connection = ++mLastConnection;
        mStorePeers[place->connection] = event.peer;
    } else if (PacketPointer packet(event.packet);
               place->connection && packet &&
               !mStore->Receive(place->connection, event.peer->address.host, std::move(packet))) {
        mReports.Report("An address sends more requests than can wait for the store, and is disconnected.");
        Drop(event.peer);
    }
}

void Server::SendReplies() {
    for (const StoreThread::Reply& reply : mStore->TakeReplies()) {
        const auto found = mStorePeers.find(reply.connection);
        if (found == mStorePeers.end())
            continue;
        ENetPeer* peer = found->second;
        if (reply.packet.empty()) {
            Drop(peer);
            continue;
        }
        SendPacket(peer, reply.packet);
        GetPlace(peer).isAuthenticated |= reply.isAnswer;
    }
}

void Server::Drop(ENetPeer* peer) {
    FreePlace(peer);
    mHub->Drop(peer);
    enet_peer_disconnect_now(peer, 0);
}

void Server::FreePlace(ENetPeer* peer) {
    Place& place = GetPlace(peer);
    if (mStorePeers.erase(place.connection))
        mStore->Close(place.connection, peer->address.host);
    place = {};
}

void Server::Sweep() {
    const auto now = Clock::now();
    if (now < mNextSweep)
        return;
    mNextSweep = now + cSweepInterval;
    std::erase_if(mTraffic, [](const auto& entry) { return entry.second.GetAmount() <= 0.0; });

    LimitPartialPackets();

    size_t numFree = 0;
    for (size_t i = 0; i < mPlaces.size(); ++i) {
        Place& place = mPlaces[i];
        ENetPeer& peer = mHost->peers[i];
        if (peer.state == ENET_PEER_STATE_DISCONNECTED) {
            ++numFree;
            place.start = {};
        } else if (place.start == Clock::time_point()) {
            place.start = place.lastMessage = now; // ENet has not finished connecting it.
        } else if (place.connection && !place.isAuthenticated && now - place.start > cAuthenticationTimeout) {
            Drop(&peer);
        }
    }
    LimitUnfinishedConnections();
    if (const size_t reserve = mPlaces.size() / cReserve + 1; numFree < reserve)
        MakeRoom(reserve - numFree);
}

size_t Server::CountConnections(u32 address) const {
    return static_cast<size_t>(
        std::ranges::count_if(std::span(mHost->peers, mHost->peerCount), [=](const ENetPeer& peer) {
            return peer.state == ENET_PEER_STATE_CONNECTED && peer.address.host == address;
        }));
}

// Strangers can ask for connections in the name of a player's address, but cannot complete them. The oldest of these make
// room for the player's own.
void Server::LimitUnfinishedConnections() {
    std::unordered_map<u32, std::vector<ENetPeer*>> unfinished;
    for (ENetPeer& peer : std::span(mHost->peers, mHost->peerCount)) {
        if (peer.state == ENET_PEER_STATE_ACKNOWLEDGING_CONNECT)
            unfinished[peer.address.host].push_back(&peer);
    }
    for (auto& [address, peers] : unfinished) {
        if (peers.size() <= cMaxUnfinishedOfAddress)
            continue;
        mReports.Report("Many connections from " + GetIp(*peers[0]) +
                        " are never completed, so the oldest are given up.");
        const auto kept = peers.end() - cMaxUnfinishedOfAddress;
        std::ranges::nth_element(peers, kept, {}, [this](ENetPeer* peer) { return GetPlace(peer).start; });
        for (ENetPeer* peer : std::span(peers.begin(), kept)) {
            GetPlace(peer) = {};
            enet_peer_reset(peer);
        }
    }
}

// Only large packets arrive in part.
void Server::LimitPartialPackets() {
    size_t total = 0;
    std::unordered_map<u32, size_t> totalOfAddress;
    for (ENetPeer& peer : std::span(mHost->peers, mHost->peerCount)) {
        const size_t bytes = peer.totalWaitingData;
        if (bytes < cLeastPartialBytes)
            continue;
        total += bytes;
        totalOfAddress[peer.address.host] += bytes;
        if (total <= cMaxPartialBytes && totalOfAddress[peer.address.host] <= cMaxPartialBytesOfAddress)
            continue;
        mReports.Report("Too many large files arrive at once, so a connection is ended.");
        total -= bytes;
        totalOfAddress[peer.address.host] -= bytes;
        Drop(&peer);
    }
}

// Gives up the places of those who have been silent for long, above all where one address has many.
void Server::MakeRoom(size_t count) {
    std::unordered_map<u32, size_t> numConnections;
    const std::span peers(mHost->peers, mHost->peerCount);
    for (const ENetPeer& peer : peers)
        numConnections[peer.address.host] += peer.state != ENET_PEER_STATE_DISCONNECTED;
    std::vector<std::pair<f64, ENetPeer*>> silent;
    for (ENetPeer& peer : peers) {
        const f64 silence = RateSilence(&peer) * static_cast<f64>(numConnections[peer.address.host]);
        if (silence > cLongestSilence)
            silent.emplace_back(silence, &peer);
    }
    std::ranges::sort(silent, std::greater());
    silent.resize(std::min(silent.size(), count));
    for (const auto& [silence, peer] : silent)
        Drop(peer);
    mReports.Report(silent.empty() ? "Nearly all places are taken."
                                   : "Nearly all places are taken, so silent connections are given up.");
}

// In seconds. Nobody is dropped from a match.
f64 Server::RateSilence(ENetPeer* peer) const {
    const Place& place = mPlaces[static_cast<size_t>(peer - mHost->peers)];
    const LobbyHub::Standing standing = mHub->GetStanding(peer);
    if (peer->state == ENET_PEER_STATE_DISCONNECTED || standing == LobbyHub::Standing::Playing)
        return 0.0;
    const std::chrono::duration<f64> silence = Clock::now() - place.lastMessage;
    const bool isStranger = standing == LobbyHub::Standing::Stranger && !place.isAuthenticated;
    return silence.count() * (isStranger ? cStrangerWeight : 1.0);
}

} // namespace host::online
