#pragma once

// Finds games by asking the online client for the lobbies that pass the filters. Results are keyed by lobby
// id.

#include "engine/messages/kzmessagetarget.h"
#include "engine/networking/kznetworkgamesearch.h"

namespace host::online {
struct LobbyMessage;
}

class KZSteamGameSearch : public KZMessageTarget, public KZNetworkGameSearch {
public:
    void StartSearchServer(u16 port) override;
    void StopSearchServer() override;
    void SendSearchRequest(const KZArray<FilterPass>& filterPasses, u32 passIndex) override;
    void SendServerStatus() override { KZ_FAIL("Not implemented"); }

    void Initialize() override;

private:
    void OnLobbyMatchList(const host::online::LobbyMessage& found);

    bool mIsRequestOutstanding = false;

    KZ_CLASS(KZSteamGameSearch, KZMessageTarget)
};
