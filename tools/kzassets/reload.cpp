#include "tools/kzassets/reload.h"

#include "tools/kzassets/bytes.h"
#include "tools/kzdebug/client.h"

#include <cstdio>

// Returns the current time as the game measures file times, in units of 100 ns since 1601.
static std::string GetFileTime() {
    using Units = std::chrono::duration<u64, std::ratio<1, 10000000>>;
    constexpr u64 cYear1970 = 116444736000000000;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::to_string(cYear1970 + std::chrono::duration_cast<Units>(now).count());
}

bool ReloadInGame(const Database& database, const std::set<std::string>& names, u16 port) {
    using namespace std::chrono_literals;
    constexpr auto cLimit = 10s;
    if (names.empty())
        return true;
    DebugClient client;
    if (!client.Connect("127.0.0.1", port, 0s, cLimit)) {
        std::fprintf(stderr, "Nothing is reloaded: no game has its debug channel at port %u\n", port);
        return false;
    }
    // An asset's dependencies may be new too, so all assets are announced first.
    for (const DatabaseAsset& asset : database.mAssets) {
        if (!names.count(asset.mName))
            continue;
        std::string payload;
        Append(&payload, asset.mClassHash);
        Append(&payload, static_cast<u32>(asset.mDependencies.size()));
        for (const u32 id : asset.mDependencies) {
            AppendText(&payload, database.mAssets[id].mName);
            Append(&payload, database.mAssets[id].mClassHash);
        }
        client.Send("assetadded " + asset.mName, payload);
    }
    u32 count = 0;
    for (const DatabaseAsset& asset : database.mAssets) {
        if (names.count(asset.mName) && client.Send("assetchanged " + asset.mName + " " + GetFileTime()))
            ++count;
    }
    client.SendEnd();
    while (const std::optional<DebugReply> reply = client.Receive(cLimit)) {
        if (DebugClient::IsEnd(*reply)) {
            std::fprintf(stderr, "%u assets reloaded in the game\n", count);
            return true;
        }
    }
    std::fprintf(stderr, "The game at port %u does not answer\n", port);
    return false;
}
