// The online server of a community: lobbies, leaderboards, shared files, workshop items and the item list.

#include "host/online/server.h"

#include <charconv>
#include <csignal>
#include <cstdio>

namespace {

constexpr const char* cUsage = R"(Usage: kzserver FOLDER [OPTION VALUE]...

Serves lobbies, leaderboards and shared files on UDP port 27411 of every address, unless told otherwise. The folder is
created if necessary, and holds:

  server.db, server1.key   the data and the server's identity; keep the key secret
  publishers.txt           the ids of the users who may publish content that every player's game mounts, one on
                           each line; read at the start
  items.json               the items that every player owns: {"items": [{"defindex": 7, "itemid": "1"}]}
  items-ID.json            the same for one user, in place of items.json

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

template <class Number>
bool ParseNumber(std::string_view text, Number max, Number* number) {
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *number);
    return error == std::errc() && end == text.data() + text.size() && *number <= max;
}

bool ParseOption(std::string_view option, std::string_view value, host::online::ServerOptions* options) {
    if (option == "--address") {
        options->address = value;
        return true;
    }
    if (option == "--port")
        return ParseNumber<u16>(value, UINT16_MAX, &options->port);
    u32 number = 0;
    if (!ParseNumber<u32>(value, option == "--connections" ? 4095 : UINT32_MAX, &number) || number == 0)
        return false;
    if (option == "--connections")
        options->maxConnections = number;
    else if (option == "--connections-per-address")
        options->maxConnectionsPerAddress = number;
    else if (option == "--requests-per-address")
        options->requestsPerSecond = number;
    else if (option == "--traffic-per-address")
        options->bytesPerSecond = f64{1024} * number;
    else if (option == "--storage")
        options->storage.maxBytes = i64{number} << 20;
    else if (option == "--storage-per-address")
        options->storage.maxBytesPerAddress = i64{number} << 20;
    else
        return false;
    return true;
}

bool ParseArguments(int count, char** arguments, host::online::ServerOptions* options) {
    if (count % 2 != 0 || arguments[1][0] == '-')
        return false;
    options->folder = arguments[1];
    for (int i = 2; i < count; i += 2) {
        if (!ParseOption(arguments[i], arguments[i + 1], options)) {
            std::fprintf(stderr, "\"%s %s\" is not possible.\n\n", arguments[i], arguments[i + 1]);
            return false;
        }
    }
    return true;
}

} // namespace

int main(int count, char** arguments) {
    if (count == 2 && std::string_view(arguments[1]) == "--help") {
        std::fputs(cUsage, stdout);
        return 0;
    }
    host::online::ServerOptions options;
    if (!ParseArguments(count, arguments, &options)) {
        std::fputs(cUsage, stderr);
        return 2;
    }
    const auto stop = [](int) { gIsStopping = 1; };
    std::signal(SIGINT, stop);
    std::signal(SIGTERM, stop);
    if (std::signal(SIGHUP, stop) == SIG_IGN)
        std::signal(SIGHUP, SIG_IGN); // nohup keeps the server running when its terminal is closed.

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
