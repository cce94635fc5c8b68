// The online server of a community: lobbies, leaderboards, shared files, workshop items and the item list.

#include "host/online/server.h"

#include <algorithm>
#include <charconv>
#include <csignal>
#include <cstdio>

namespace {

constexpr const char* cUsage = R"(Usage: kzserver FOLDER [OPTION VALUE]...

Serves lobbies, leaderboards and shared files on UDP port 27411 of every address, unless told otherwise. The folder is
created if necessary, and holds:

  server.db, server1.key   the data and the server's identity; keep the key secret
  publishers.txt           the ids of the users who may publish content that every player's game mounts, one on
                           each line; read at the start. Taking an id off the list withdraws that user's content.
  items.json               the items that every player owns: {"items": [{"defindex": 101, "itemid": "1"}]}
  items-ID.json            the same for one user, in place of items.json

The "defindex" is the item's number, which is "mId" in content/Items or in the mod that brings the item. A running game
notices a changed list within half a minute.

A player writes "host" or "host:port" into ~/.local/share/vorlune2/server.txt. The game logs the user's id.

To back up the folder, stop the server and copy all of its files. To restore a backup, stop the server, remove
server.db-wal and server.db-shm if they exist, and copy the files back.

  --address IP             listen only there
  --port NUMBER            0 picks a free one

The other options keep strangers from shutting the players out. An "address" is the network address from which players
come, and is shared by all who play behind one router. Behind it, each player needs two connections in a match.

  --connections NUMBER               in all, at most 4095 (default 4000). When few are left, those that have been silent
                                     longest are given up, but none in a match.
  --connections-per-address NUMBER   (default 64)
  --requests-per-address NUMBER      for scores and files, in a second (default 100). Large ones count as several. Whoever
                                     sends more is asked to wait.
  --traffic-per-address KB           that the server takes in a second (default 2048). The rest is lost, but each
                                     player in a lobby may send an eighth of this besides.
  --storage MB                       for everything in server.db (default 8192). 256 MB of the disk always stay free.
  --storage-per-address MB           (default 512). What a player stores counts for the address from which it came last.

When the storage is full, the server refuses new scores and files, and keeps what it has.
)";

volatile std::sig_atomic_t gIsStopping = 0;

// Returns a sentence about what is wrong, or an empty string.
std::string SetOption(const std::string& option, const std::string& value,
                      host::online::ServerOptions* options) {
    if (option == "--address") {
        options->address = value;
        return {};
    }
    const struct {
        const char* name;
        u32 min, max;
        std::function<void(u32)> set;
    } numbers[] = {
        {"--port", 0, 65535, [=](u32 port) { options->port = static_cast<u16>(port); }},
        {"--connections", 1, 4095, [=](u32 count) { options->maxConnections = count; }},
        {"--connections-per-address", 1, 4095, [=](u32 count) { options->maxConnectionsPerAddress = count; }},
        {"--requests-per-address", 1, 1000000, [=](u32 count) { options->requestsPerSecond = count; }},
        {"--traffic-per-address", 1, 1 << 30, [=](u32 size) { options->bytesPerSecond = 1024.0 * size; }},
        {"--storage", 1, 1 << 30, [=](u32 size) { options->storage.maxBytes = i64{size} << 20; }},
        {"--storage-per-address", 1, 1 << 30,
         [=](u32 size) { options->storage.maxBytesPerAddress = i64{size} << 20; }},
    };
    const auto* found = std::ranges::find(numbers, option, [](const auto& each) { return each.name; });
    if (found == std::end(numbers))
        return "There is no option \"" + option + "\".";
    u32 number = 0;
    const char* end = value.data() + value.size();
    const auto [rest, error] = std::from_chars(value.data(), end, number);
    if (error != std::errc() || rest != end || number < found->min || number > found->max)
        return option + " needs a whole number from " + std::to_string(found->min) + " to " +
               std::to_string(found->max) + ", not \"" + value + "\".";
    found->set(number);
    return {};
}

std::string ParseArguments(const std::vector<std::string>& arguments, host::online::ServerOptions* options) {
    if (arguments[0].starts_with('-'))
        return "The first argument must be the server's folder.";
    options->folder = arguments[0];
    for (size_t i = 1; i < arguments.size(); i += 2) {
        if (i + 1 == arguments.size())
            return "\"" + arguments[i] + "\" is not followed by a value.";
        if (std::string mistake = SetOption(arguments[i], arguments[i + 1], options); !mistake.empty())
            return mistake;
    }
    return {};
}

} // namespace

int main(int count, char** arguments) {
    if (count < 2 || std::string_view(arguments[1]) == "--help") {
        std::fputs(cUsage, count < 2 ? stderr : stdout);
        return count < 2 ? 2 : 0;
    }
    host::online::ServerOptions options;
    if (const std::string mistake = ParseArguments({arguments + 1, arguments + count}, &options);
        !mistake.empty()) {
        std::fprintf(stderr, "%s \"kzserver --help\" explains the arguments.\n", mistake.c_str());
        return 2;
    }
    const auto stop = [](int) { gIsStopping = 1; };
    std::signal(SIGINT, stop);
    std::signal(SIGTERM, stop);
    if (std::signal(SIGHUP, stop) == SIG_IGN)
        std::signal(SIGHUP, SIG_IGN); // nohup keeps the server running when its terminal is closed.
    std::signal(SIGPIPE, SIG_IGN);    // The program that reads the messages may end first.

    const auto server = host::online::Server::Start(
        options, [](const std::string& problem) { std::fprintf(stderr, "%s\n", problem.c_str()); });
    if (!server)
        return 1;
    std::printf("Listening on %s:%u\n", options.address.c_str(), server->GetPort());
    std::fflush(stdout);
    while (!gIsStopping)
        server->Serve(std::chrono::milliseconds(20));
    return 0;
}
