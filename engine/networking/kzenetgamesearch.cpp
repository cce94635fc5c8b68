#include "engine/networking/kzenetgamesearch.h"

#include "engine/core/kzgamemanager.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kznetworkmanager.h"
#include "engine/utilities/debug/kzlog.h"

#include <unistd.h>

namespace {

constexpr f64 cSecondsUntilForgotten = 30.0;
constexpr u32 cMostPeers = 10;

void Log(const char* text) {
    KZLogPrintf(KZLogCategory::Network, KZLogLevel::Info, "%s", text);
}

template <MessageType Type, class Payload>
void Broadcast(RuntimeHandle sender, KZNetworkHost* host, Payload* payload) {
    payload->mMessageTarget = cNetworkGameSearchHandle;
    payload->mIsReliable = true;
    payload->mIsSubnetBroadcast = true;
    payload->mHost = host;
    KZPost<Type>(sender, cNetworkManagerHandle, payload);
}

} // namespace

void KZENetGameSearch::Initialize() {
    gpObjectManager->ChangeHandle(this, cNetworkGameSearchHandle);
}

void KZENetGameSearch::StartSearchServer(u16 port) {
    Log("Starting tactical network search server.");
    gpNetworkManager->CreateServerHost(KZNetworkHostProvider::ENet, this, port, cMostPeers, 0, 0);
    mIsServing = GetHost() != nullptr;
    if (!mIsServing)
        Log("Failed to start tactical network search server.");
}

void KZENetGameSearch::StopSearchServer() {
    Log("Stopping tactical network search server.");
    gpNetworkManager->RemoveMonitor(this);
    mIsServing = false;
    mResults.clear();
}

void KZENetGameSearch::SendSearchRequest(const KZArray<FilterPass>& /*filterPasses*/, u32 /*passIndex*/) {
    Log("Sending request for server status");
    Broadcast<MessageType::NetGameRequestHostStatus>(GetHandle(), GetHost(),
                                                     KZCreate<KZMessageData_NetworkBase>());
}

void KZENetGameSearch::SendServerStatus() {
    Log("Sending server status");
    char hostName[256] = "";
    gethostname(hostName, sizeof hostName - 1);
    auto* status = KZCreate<KZMessageData_NetworkGameHostStatus>();
    status->mHostName = hostName;
    status->mMapName = "Sample Game Map";
    Broadcast<MessageType::NetGameHostStatus>(GetHandle(), gpNetworkManager->GetNetworkGame()->GetHost(),
                                              status);
}

void KZENetGameSearch::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::NetGameRequestHostStatus) {
        const KZNetworkGame* game = KZGetNetworkGame();
        if (game->IsServer() && game->IsDirect() && game->HasRoom())
            SendServerStatus();
    } else if (const auto* data = KZRead<MessageType::NetGameHostStatus>(message)) {
        RecordAnswer(*data);
    }
    KZMessageTarget::HandleMessage(message);
}

void KZENetGameSearch::RecordAnswer(const KZMessageData_NetworkGameHostStatus& status) {
    const u32 address = status.mHostAddress; // in network byte order, so the first octet is the lowest byte
    const KZString addressText =
        KZFormat("%u.%u.%u.%u", address & 0xFF, address >> 8 & 0xFF, address >> 16 & 0xFF, address >> 24);
    KZLogPrintf(KZLogCategory::Network, KZLogLevel::Info, "Received host status from: %s",
                addressText.GetUtf8Ptr());

    const f64 now = gGameTime;
    KZString name = status.mHostName;
    u32 dot = 0;
    if (name != addressText && name.Find(".", &dot))
        name = name.Left(dot);
    mResults.insert_or_assign(address, Result{name, status, now});
    std::erase_if(mResults,
                  [now](const auto& entry) { return now - entry.second.mLastSeen > cSecondsUntilForgotten; });
    KZPost<MessageType::NetGameSearchResultsUpdated>(GetHandle(), cSubscribers);
}
