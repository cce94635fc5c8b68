// The online server of a community: lobbies, leaderboards, shared files, workshop items and the item list.

#include "host/online/server.h"

#include <charconv>
#include <csignal>
#include <cstdio>

namespace {

constexpr const char* cUsage = R"(Usage: kzserver FOLDER [--address IP] [--port NUMBER]

Serves lobbies, leaderboards and shared files on UDP port 27411 of every address, unless told otherwise. Port 0
picks a free one. The folder is created if necessary, and holds:

  server.db, server1.key   the data and the server's identity; back them up, and keep the key secret
  publishers.txt           the ids of the users who may publish content that every player's game mounts, one on
                           each line; read at the start
  items.json               the items that every player owns: {"items": [{"defindex": 7, "itemid": "1"}]}
  items-ID.json            the same for one user, in place of items.json

A player writes "host" or "host:port" into ~/.local/share/vorlune2/server.txt. The game logs the user's id.
)";

volatile std::sig_atomic_t gIsStopping = 0;

bool ParseArguments(int count, char** arguments, host::online::ServerOptions* options) {
    if (count % 2 != 0 || arguments[1][0] == '-')
        return false;
    options->folder = arguments[1];
    for (int i = 2; i < count; i += 2) {
        const std::string_view option = arguments[i], value = arguments[i + 1];
        if (option == "--address") {
            options->address = value;
            continue;
        }
        const auto [end, error] = std::from_chars(value.begin(), value.end(), options->port);
        if (option != "--port" || error != std::errc() || end != value.end())
            return false;
    }
    return true;
}

} // namespace

int main(int count, char** arguments) {
    host::online::ServerOptions options;
    if (!ParseArguments(count, arguments, &options)) {
        std::fputs(cUsage, stderr);
        return 2;
    }
    for (const int signal : {SIGINT, SIGTERM})
        std::signal(signal, [](int) { gIsStopping = 1; });

    const auto server = host::online::Server::Start(
        options, [](const std::string& problem) { std::fprintf(stderr, "%s\n", problem.c_str()); });
    if (!server)
        return 1;
    std::printf("Listening on %s:%u\n", options.address.c_str(), server->GetPort());
    std::fflush(stdout);
    while (!gIsStopping)
        server->Serve(std::chrono::milliseconds(100));
    return 0;
}
