#include "tools/kzassets/reload.h"

#include "tools/kzassets/bytes.h"
#include "tools/kzdebug/client.h"

#include <cstdio>

bool ReloadInGame(const Database& database, const std::map<std::string, u64>& changes, u16 port) {
    using namespace std::chrono_literals;
    constexpr auto cLimit = 10s;
    if (changes.empty())
        return true;
    DebugClient client;
    if (!client.Connect("127.0.0.1", port, 0s, cLimit)) {
        std::fprintf(stderr, "Nothing is reloaded: no game has its debug channel at port %u\n", port);
        return false;
    }
    // An asset's dependencies may be new too, so all assets are announced first.
    for (const DatabaseAsset& asset : database.mAssets) {
        if (!changes.contains(asset.mName))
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
    for (const DatabaseAsset& asset : database.mAssets) {
        if (const auto change = changes.find(asset.mName); change != changes.end())
            client.Send("assetchanged " + asset.mName + " " + std::to_string(change->second));
    }
    client.SendEnd();
    while (const std::optional<DebugReply> reply = client.Receive(cLimit)) {
        if (DebugClient::IsEnd(*reply)) {
            std::fprintf(stderr, "%zu assets reloaded in the game\n", changes.size());
            return true;
        }
        if (reply->mKind == KZDebugChannel::Kind::Text) {
            std::fprintf(stderr, "%s\n", reply->mText.c_str());
            return false;
        }
    }
    std::fprintf(stderr, "The game at port %u does not answer\n", port);
    return false;
}
