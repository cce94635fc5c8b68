#include "host/online/hubconnection.h"

#include <utility>

namespace host::online {

namespace {

constexpr u32 cMaxEventsPerUpdate = 1024;

} // namespace

HubConnection::HubConnection(const std::optional<ENetAddress>& address, UserId hubId,
                             const Identity* identity, const User& user)
    : mHubId(hubId), mHost(address ? CreateHost(nullptr, 1) : nullptr), mWaiting{{.user = user}} {
    if (!mHost)
        return;
    mHost->maximumPacketSize = cMaxLobbyMessageSize;
    if (ENetPeer* peer = enet_host_connect(mHost.get(), &*address, cNumChannels, cLobbyConnection))
        mChannel.emplace(peer, identity, Session::Role::Client);
}

bool HubConnection::Update(const Receive& receive) {
    if (!mChannel)
        return false;
    mChannel->Update();
    ENetEvent event;
    for (u32 i = 0; i < cMaxEventsPerUpdate && enet_host_service(mHost.get(), &event, 0) > 0; ++i) {
        if (event.type == ENET_EVENT_TYPE_DISCONNECT)
            return false;
        if (event.type == ENET_EVENT_TYPE_CONNECT) {
            mChannel->Greet();
        } else if (const std::optional<LobbyMessage> message = mChannel->Receive(event)) {
            receive(*message);
        } else if (mChannel->HasKeys()) {
            if (GetUserIdOfKey(mChannel->GetPeerKey()) != mHubId)
                return false;
            for (const LobbyMessage& waiting : std::exchange(mWaiting, {}))
                mChannel->Send(waiting);
        }
    }
    return !mChannel->IsBroken();
}

void HubConnection::Send(const LobbyMessage& message) {
    if (IsReady())
        mChannel->Send(message);
    else
        mWaiting.push_back(message);
}

} // namespace host::online
