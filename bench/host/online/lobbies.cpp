// How long a lobby message takes on a server with many players, on the loopback address.

#include "bench/ratio.h"
#include "host/online/serverlink.h"
#include "tests/host/online/testserver.h"

#include <arpa/inet.h>
#include <poll.h>

#include <atomic>

using namespace host::online;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Kind = LobbyMessage::Kind;

namespace {

// cNumPlayers / cNumThreads has to be even, here 250, because a Crowd pairs its players, and a
// last owner without a partner would keep other at 0.
constexpr size_t cNumPlayers = 1000, cNumStoring = 100;
constexpr size_t cNumThreads = 4;
constexpr auto cMatchPeriod = 50ms; // between two packets of one player to the other
constexpr size_t cMatchPacketSize = 200;
constexpr size_t cSavedGameSize = 50000;

// Players who share an ENet host, in lobbies of two.
class Crowd {
public:
    // Players connect one at a time, each only after the one before has its lobby. Enter relies on
    // this: the newest entry of mPlayers is the one that enters, and the one before it already has
    // a lobby to join.
    Crowd(const TestServer& server, size_t count) : mHost(CreateHost(nullptr, count)) {
        // The server writes to all players at once, but real ones have a socket each.
        enet_socket_set_option(mHost->socket, ENET_SOCKOPT_RCVBUF, 4 << 20);
        const ENetAddress address = {htonl(INADDR_LOOPBACK), server.GetPort()};
        for (size_t i = 0; i < count; ++i) {
            ENetPeer* peer = enet_host_connect(mHost.get(), &address, cNumChannels, cLobbyConnection);
            // The deque keeps earlier identities at their addresses as it grows, and unique_ptr
            // does the same for the players, so the pointers given to the channels and to
            // peer->data stay valid.
            mPlayers.push_back(std::make_unique<Player>(peer, &mIdentities.emplace_back()));
            peer->data = mPlayers.back().get();
            while (!mPlayers.back()->lobby)
                Update(1);
        }
    }

    void Update(u32 wait) {
        for (const auto& player : mPlayers)
            player->channel.Update();
        ENetEvent event;
        // Only the first call waits, for up to the given number of milliseconds. After an event,
        // wait is 0, so the loop takes what else is there and ends without a pause.
        for (; enet_host_service(mHost.get(), &event, wait) > 0; wait = 0) {
            auto* player = static_cast<Player*>(event.peer->data);
            if (event.type == ENET_EVENT_TYPE_CONNECT)
                player->channel.Greet();
            else if (event.type == ENET_EVENT_TYPE_DISCONNECT)
                std::abort();
            else if (const std::optional<LobbyMessage> message = player->channel.Receive(event))
                Handle(player, *message);
            else if (!player->lobby)
                Enter(player);
        }
        FlushHost(mHost.get());
    }

    // Each player sends one packet of a match to the other.
    void Play() {
        for (const auto& player : mPlayers)
            player->channel.Send({player->isOwner ? Kind::ToClient : Kind::ToServer,
                                  player->isOwner ? player->other : cGameServer, false,
                                  std::string(cMatchPacketSize, 'x')});
    }

    // Sends messages one after the other to the first player's own game server, by way of the hub.
    void SendAndAwait(int count) {
        // The first player is an owner and thus has the game server, so the message goes to the
        // hub and comes back to the same player. The next one leaves only after that, so the time
        // is that of count round trips.
        for (int i = 0; i < count; ++i) {
            mHasArrived = false;
            mPlayers[0]->channel.Send({Kind::ToServer, cGameServer, true, "message"});
            while (!mHasArrived)
                Update(1);
        }
    }

    // Static and atomic, because the crowds of several threads add to it and the main thread reads
    // it.
    static inline std::atomic<int> sNumMatchPackets = 0; // that have arrived

private:
    static constexpr u64 cGameServer = 7;

    struct Player {
        Player(ENetPeer* peer, const Identity* identity)
            : channel(peer, identity, Session::Role::Client), user(identity->GetUserId()) {}

        LobbyChannel channel;
        UserId user;
        LobbyId lobby = 0;
        UserId other = 0;
        bool isOwner = false;
    };

    // The first, third and fifth player each create a lobby, and the one after joins it: with four
    // players in mPlayers, the fourth joins the lobby of mPlayers[2].
    void Enter(Player* player) {
        player->channel.Send({.kind = Kind::Hello, .user = {player->user, "Keeper"}});
        player->isOwner = mPlayers.size() % 2 == 1;
        if (player->isOwner)
            player->channel.Send({Kind::Create, 2, true});
        else
            player->channel.Send({Kind::Join, mPlayers[mPlayers.size() - 2]->lobby});
    }
    // Once the lobby events are dealt with, flag alone tells the traffic apart: SendAndAwait sends
    // its message with true, and Play its packets with false.
    void Handle(Player* player, const LobbyMessage& message) {
        if (message.kind == Kind::Entered) {
            player->lobby = message.GetLobby().id;
            if (player->isOwner)
                player->channel.Send({Kind::SetGameServer, cGameServer});
        } else if (message.kind == Kind::Joined) {
            player->other = message.user.id;
        } else if (message.flag) {
            mHasArrived = true;
        } else {
            ++sNumMatchPackets;
        }
    }

    HostPointer mHost;
    std::deque<Identity> mIdentities;
    std::vector<std::unique_ptr<Player>> mPlayers;
    bool mHasArrived = false;
};

// Players who each store a score and a saved game once a second.
class StoringPlayers {
public:
    // The vector gets its full size at once and must not grow, as each link is given a pointer
    // into it.
    StoringPlayers(const TestServer& server, size_t count) : mPlayers(count) {
        for (Player& player : mPlayers)
            player.link.emplace(&player.identity, server.GetAddress(), "Keeper",
                                [](const PublicKey&) { return true; });
    }
    void Update() {
        const auto now = Clock::now();
        for (Player& player : mPlayers) {
            player.link->Update();
            // next begins at the clock's epoch, so a player stores for the first time as soon as
            // it is connected.
            if (!player.link->IsConnected() || now < player.next)
                continue;
            player.next = now + 1s;
            // The count in front makes each game of a player differ from the one before. The first
            // is 50,001 bytes long.
            const std::string game = std::to_string(++player.count) + std::string(cSavedGameSize, 'x');
            player.link->Send(UploadScore{"board", player.count, true, "details"}, [](const auto&) {});
            player.link->Send(ShareFile{"save", game}, [this](const std::optional<Response>& response) {
                // Adds 1 for a successful answer and 0 for a missing or failed one. The counter is
                // atomic because main reads it while the storing thread runs.
                mNumStored += response && response->IsOk();
            });
        }
    }
    int GetNumStored() const { return mNumStored; }

private:
    struct Player {
        Identity identity;
        std::optional<ServerLink> link;
        Clock::time_point next;
        int count = 0;
    };

    std::vector<Player> mPlayers;
    std::atomic<int> mNumStored = 0;
};

} // namespace

int main() {
    const TemporaryFolder folder;
    TestServer idleServer(folder / "idle"), busyServer(folder / "busy");
    Crowd idlePair(idleServer, 2), busyPair(busyServer, 2);

    // Both pairs are served during the wait, because ENet acknowledges and pings only when its
    // host is serviced, and a silent peer is dropped in time.
    const auto waitUntil = [&](const auto& isOver) {
        while (!isOver()) {
            idlePair.Update(5);
            busyPair.Update(5);
        }
    };

    std::atomic<int> numReady = 0;
    std::atomic<bool> isPlaying = false;
    // The threads are declared after the flags and the server that they use, so they are stopped
    // and joined before those are destroyed. The same holds for storing and storingThread.
    std::vector<std::jthread> threads;
    for (size_t i = 0; i < cNumThreads; ++i) {
        threads.emplace_back([&](std::stop_token stop) {
            Crowd crowd(busyServer, cNumPlayers / cNumThreads);
            ++numReady;
            auto next = Clock::now();
            while (!stop.stop_requested()) {
                crowd.Update(5);
                if (!isPlaying || Clock::now() < next)
                    continue;
                next += cMatchPeriod;
                crowd.Play();
            }
        });
    }
    waitUntil([&] { return numReady == static_cast<int>(cNumThreads); });

    StoringPlayers storing(busyServer, cNumStoring);
    std::jthread storingThread([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            storing.Update();
            std::this_thread::sleep_for(1ms);
        }
    });
    waitUntil([&] { return storing.GetNumStored() >= static_cast<int>(cNumStoring); });

    // The counters are read before and after all turns of Ratio and divided by the time of the
    // whole, turns of the idle pair included. With 3 processor seconds in 6 seconds, it prints 50
    // %.
    const auto measure = [&](const char* name) {
        const int numStored = storing.GetNumStored(), numPackets = Crowd::sNumMatchPackets;
        const double processorSeconds = busyServer.GetProcessorSeconds();
        const double seconds = bench::Seconds([&] {
            bench::Ratio(
                name, 5.0, [&] { idlePair.SendAndAwait(500); }, [&] { busyPair.SendAndAwait(500); });
        });
        std::printf(
            "Each second, %.0f saved games were stored and %.0f packets of matches passed on. The lobbies "
            "kept a "
            "processor busy for %.0f %% of the time.\n",
            (storing.GetNumStored() - numStored) / seconds, (Crowd::sNumMatchPackets - numPackets) / seconds,
            (busyServer.GetProcessorSeconds() - processorSeconds) / seconds * 100.0);
    };
    measure("online: lobby message beside 1,000 players, 100 of them storing");
    isPlaying = true;
    measure("online: the same while the 1,000 play matches");
}
