/*
 * Drives an ENet connection to a hub through repeated calls of Update, none of which blocks.
 * Update first polls the address look-up, then lets Connect create the host and the channel,
 * greets the hub once ENet is connected, and passes on the messages that arrive. Messages sent
 * before the keys exist are held in mWaiting.
 */
#include "host/online/hubconnection.h"

#include <utility>

namespace host::online {

namespace {

constexpr u32 cMaxEventsPerUpdate = 1024;
// After this time, the player goes on without the server, and meets others on the local network.
constexpr std::chrono::seconds cLongestLookUp(2);

} // namespace

// The message with the user is the first in the queue, so it goes out before anything that Send
// adds.
HubConnection::HubConnection(AddressLookUp address, UserId hubId, const Identity* identity, const User& user)
    : mAddress(std::move(address)), mHubId(hubId), mIdentity(identity), mWaiting{{.user = user}} {}

bool HubConnection::Connect() {
    const std::optional<ENetAddress>& address = mAddress.get();
    mHost = address ? CreateHost(nullptr, 1) : nullptr;
    if (!mHost)
        return false;
    mHost->maximumPacketSize = cMaxLobbyMessageSize;
    if (ENetPeer* peer = enet_host_connect(mHost.get(), &*address, cNumChannels, cLobbyConnection))
        mChannel.emplace(peer, mIdentity, Session::Role::Client);
    return mChannel.has_value();
}

bool HubConnection::Update(const Receive& receive) {
    if (!mChannel) {
        if (mAddress.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
            return std::chrono::steady_clock::now() - mStart < cLongestLookUp;
        if (!Connect())
            return false;
    }
    mChannel->Update();
    ENetEvent event;
    for (u32 i = 0; i < cMaxEventsPerUpdate && ServiceHost(mHost.get(), &event) > 0; ++i) {
        if (event.type == ENET_EVENT_TYPE_DISCONNECT)
            return false;
        if (event.type == ENET_EVENT_TYPE_CONNECT) {
            mChannel->Greet();
        } else if (const std::optional<LobbyMessage> message = mChannel->Receive(event)) {
            receive(*message);
        } else if (mChannel->HasKeys()) {
            // The peer's key must hash to the expected id before any waiting message leaves. The
            // exchange empties the queue, so later events that carry no message send nothing
            // twice.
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
