#pragma once

// Finds games on the local network: a request goes to every machine, those that host a game answer to all, and a game
// not heard of for half a minute is forgotten.

#include "engine/messages/kzmessagetarget.h"
#include "engine/networking/kznetworkgamesearch.h"

class KZENetGameSearch : public KZMessageTarget, public KZNetworkGameSearch {
public:
    void StartSearchServer(u16 port) override;
    void StopSearchServer() override;
    void SendSearchRequest(const KZArray<FilterPass>& filterPasses, u32 passIndex) override;
    void SendServerStatus() override;

    void Initialize() override;
    void HandleMessage(KZMessage* message) override;

private:
    void RecordAnswer(const KZMessageData_NetworkGameHostStatus& status);

    KZ_CLASS(KZENetGameSearch, KZMessageTarget)
};
