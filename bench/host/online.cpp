// Leaderboard pages and the server's throughput, on the loopback address.

#include "bench/ratio.h"
#include "host/online/serverlink.h"
#include "tests/host/online/testserver.h"

#include <poll.h>

#include <random>

using namespace host::online;

namespace {

constexpr int cNumClients = 200;

// A Player must stay at its address once connected: its link is given a pointer to identity, and
// the callback in Send writes to isWaiting through this.
struct Player {
    Identity identity;
    std::optional<ServerLink> link;
    bool isWaiting = false;

    void Connect(const TestServer& server) {
        link.emplace(&identity, server.GetAddress(), "Player", [](const PublicKey&) { return true; });
        while (!link->IsConnected())
            link->Update();
    }

    // A player has at most one request under way, as isWaiting is a single flag. Only a successful
    // answer with the expected number of entries clears it. Anything else ends the program, so
    // that a failed request can't pass for a fast one.
    void Send(const Request& request, size_t expectedEntries) {
        isWaiting = true;
        link->Send(request, [=, this](std::optional<Response> response) {
            if (!response || !response->IsOk() || response->entries.size() != expectedEntries)
                std::abort();
            isWaiting = false;
        });
    }

    void ReadPages(const Request& request) {
        for (int i = 0; i < 100; ++i) {
            // Waiting in poll instead of spinning leaves the processor to the server. Update also
            // runs after a timeout of 10 ms, so the link is never left unattended.
            for (Send(request, 10); isWaiting; link->Update()) {
                pollfd socket = {link->GetSocket(), POLLIN, 0};
                poll(&socket, 1, 10);
            }
        }
    }
};

// The player ends up in the middle.
void Fill(const std::filesystem::path& file, UserId player) {
    const auto database =
        Database::Open(file, [](const std::string& problem) { std::puts(problem.c_str()); });
    Store store(database.get(), "");
    // The fixed seed gives the same boards in each run. The player's 50,000 is added to 999 or
    // 999,999 scores from 0 to 99,999.
    std::mt19937 random(1);
    database->Run("PRAGMA cache_size = -200000");
    database->Write([&] {
        for (const auto& [board, count] : {std::pair("small", 1000u), {"large", 1000000u}}) {
            for (UserId user = 1; user < count; ++user)
                store.Answer(user, UploadScore{board, static_cast<i32>(random() % 100000), true, "details"});
            store.Answer(player, UploadScore{board, 50000, true, "details"});
        }
        return true;
    });
}

// Every client keeps one request under way. One in twenty uploads a score, and the others read a page.
void MeasureThroughput(const TestServer& server) {
    std::vector<Player> players(cNumClients);
    for (Player& player : players)
        player.Connect(server);
    int count = 0;
    const double seconds = bench::Seconds([&] {
        while (count < 20000) {
            for (Player& player : players) {
                player.link->Update();
                if (player.isWaiting)
                    continue;
                // The ranks stay within the board: a pass that starts at 19,999 can end at 20,199,
                // which asks for 807,960 to 807,969, so ten entries come back.
                if (++count % 20 == 0)
                    player.Send(UploadScore{"large", count, true, "details"}, 0);
                else
                    player.Send(ReadRanks{"large", count * 40, count * 40 + 9}, 10);
            }
        }
    });
    // Up to 200 requests may still be unanswered when the loop ends, so that many are left out:
    // 20,000 sent count as 19,800.
    std::printf("One server answers %.0f requests a second for %d clients.\n",
                (count - cNumClients) / seconds, cNumClients);
}

} // namespace

int main() {
    const TemporaryFolder folder;
    Player player;
    Fill(folder / "server.db", player.identity.GetUserId());
    const TestServer server(folder / "");
    player.Connect(server);

    bench::Ratio(
        "online: top page of 1,000,000 entries, against 1,000", 20.0,
        [&] {
            player.ReadPages(ReadRanks{"small", 1, 10});
        },
        [&] {
            player.ReadPages(ReadRanks{"large", 1, 10});
        });
    bench::Ratio(
        "online: page around the player of 1,000,000, against 1,000", 20.0,
        [&] {
            player.ReadPages(ReadRanks{"small", -4, 5, true});
        },
        [&] {
            player.ReadPages(ReadRanks{"large", -4, 5, true});
        });
    // The uploads go to the large board, so this comes after the page measurements that read it.
    MeasureThroughput(server);
}
