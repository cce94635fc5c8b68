#pragma once

// Base class for the online services. The online manager creates one of each, updates them every frame and
// shuts them down. Use them only in the Update job.

#include "engine/assets/kzassetloader.h"

#include <memory>

namespace host::online {
class Client;
struct Response;
} // namespace host::online

// Keeps the callback of a request to the online client alive. Replacing or destroying it cancels the callback.
using KZOnlineCall = std::shared_ptr<void>;

// Returns null while the online store is not open. The features then do nothing.
host::online::Client* KZGetOnlineClient();

class KZOnlineFeature : public KZAssetLoader {
public:
    virtual void Update(f32 deltaTime) = 0;
    virtual void Shutdown() {}
    // Called before the first update, with an open store.
    virtual void OnStoreOpened(host::online::Client* /*client*/) {}

    bool mIsEnabled = true;

    KZ_CLASS(KZOnlineFeature, KZAssetLoader)
};

// This feature does nothing, because the lobbies find other players.
class KZMatchmaking : public KZOnlineFeature {
public:
    void Update(f32) override {}

    KZ_CLASS(KZMatchmaking, KZOnlineFeature)
};

class KZSteamMatchmaking : public KZMatchmaking {
    KZ_CLASS(KZSteamMatchmaking, KZMatchmaking)
};
