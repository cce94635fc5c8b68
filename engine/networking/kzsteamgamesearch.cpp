/*
 * Turns a search request into a query to the lobby service, and the answer into results keyed by
 * lobby id. SendSearchRequest registers a callback and starts the search, then OnLobbyMatchList
 * fills mResults and posts NetGameSearchResultsUpdated. The flag mIsRequestOutstanding ties the
 * two together: while it is set no second search starts, and once StopSearchServer has cleared it
 * a late answer is ignored.
 */
#include "engine/networking/kzsteamgamesearch.h"

#include "engine/core/kzgamemanager.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkmanager.h"
#include "engine/online/kzlobbies.h"
#include "engine/utilities/debug/kzlog.h"
#include "host/online/lobbies.h"

namespace {

constexpr KZLogCategory cLog = KZLogCategory::Network;

} // namespace

void KZSteamGameSearch::Initialize() {
    gpObjectManager->ChangeHandle(this, cNetworkGameSearchHandle);
}

void KZSteamGameSearch::StartSearchServer(u16 /*port*/) {
    KZLogPrintf(cLog, KZLogLevel::Info, "Starting tactical network search server.");
    mIsServing = KZGetLobbyService() != nullptr;
    if (!mIsServing)
        KZLogPrintf(cLog, KZLogLevel::Info, "Failed to start tactical network search server.");
}

void KZSteamGameSearch::StopSearchServer() {
    KZLogPrintf(cLog, KZLogLevel::Info, "Stopping tactical network search server.");
    mIsServing = false;
    // The exchange comes first in the condition, so the flag is cleared even without a service.
    // Leave is skipped while there is a current lobby, because that lobby must outlive the search.
    if (host::online::Lobbies* service = KZGetLobbyService();
        std::exchange(mIsRequestOutstanding, false) && service && !KZGetCurrentLobby())
        service->Leave();
}

void KZSteamGameSearch::SendSearchRequest(const KZArray<FilterPass>& filterPasses, u32 passIndex) {
    host::online::Lobbies* service = KZGetLobbyService();
    if (!KZ_ASSERT(service, "Is Steam running?"))
        return;
    KZLogPrintf(cLog, KZLogLevel::Info, "Request a list of active servers");
    if (std::exchange(mIsRequestOutstanding, true))
        return;
    mResults.clear();
    std::vector<host::online::LobbyValue> values;
    // An index past the last pass gives an empty pass, so the search then goes out without
    // filters.
    for (const KZStringPair& filter :
         passIndex < filterPasses.size() ? filterPasses[passIndex] : FilterPass()) {
        if (!filter.mKey.IsEmpty() && !filter.mValue.IsEmpty())
            values.push_back({filter.mKey.GetUtf8Ptr(), filter.mValue.GetUtf8Ptr()});
    }
    // The callback may outlive this object, so it holds a safe pointer and does nothing once that
    // is null.
    KZGetLobbies()->mOnLobbyMatchList = [self = KZSafePtr<KZSteamGameSearch>(this)](const auto& found) {
        if (self)
            self->OnLobbyMatchList(found);
    };
    service->Search(std::move(values));
}

void KZSteamGameSearch::OnLobbyMatchList(const host::online::LobbyMessage& found) {
    if (!std::exchange(mIsRequestOutstanding, false))
        return;
    KZLogPrintf(cLog, KZLogLevel::Info, "OnLobbyMatchListCallback - number of lobbies: %zu",
                found.lobbies.size());
    for (const host::online::Lobby& lobby : found.lobbies) {
        Result result = {KZString(lobby.GetValue("name")), {}, gGameTime};
        result.mStatus.mGameName = result.mName;
        mResults.insert_or_assign(lobby.id, result);
    }
    KZPost<MessageType::NetGameSearchResultsUpdated>(GetHandle(), cSubscribers);
}
