#pragma once

// Finds games on the local network. It broadcasts a request, and every machine that hosts a game broadcasts
// an answer. A game that has not answered for half a minute is dropped.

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
