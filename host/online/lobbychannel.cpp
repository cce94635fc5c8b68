#include "host/online/lobbychannel.h"

namespace host::online {

namespace {

constexpr u8 cUnreliableChannel = 1;
constexpr u32 cLongestSilence = 6000; // in milliseconds; ENet pings twice a second

} // namespace

void LobbyChannel::Send(const LobbyMessage& message) {
    const bool isPeerPacket =
        message.kind == LobbyMessage::Kind::ToServer || message.kind == LobbyMessage::Kind::ToClient;
    const u8 channel = isPeerPacket && !message.flag ? cUnreliableChannel : cRequestChannel;
    SendPacket(mPeer, mSession.Seal(channel, Encode(message)), channel);
}

std::optional<LobbyMessage> LobbyChannel::Receive(const ENetEvent& event) {
    const PacketPointer packet(event.packet);
    const bool isReliable = event.channelID == cRequestChannel;
    if (!HasKeys()) {
        mIsBroken |= isReliable && !mSession.AcceptGreeting(GetBytes(*packet));
        return std::nullopt;
    }
    const std::optional<std::string> bytes = packet->dataLength <= cMaxLobbyMessageSize
                                                 ? mSession.Open(event.channelID, GetBytes(*packet))
                                                 : std::nullopt;
    std::optional<LobbyMessage> message = bytes ? DecodeLobbyMessage(*bytes) : std::nullopt;
    mIsBroken |= isReliable && !message;
    return mIsBroken ? std::nullopt : std::move(message);
}

// ENet's own time-out is checked only when it repeats a packet, which may be many seconds later.
bool LobbyChannel::IsBroken() const {
    // ENet notes the time of acknowledgements only, and the hub's greeting may arrive before the first of those.
    const u32 lastSign = HasKeys() && mPeer->lastReceiveTime != 0 ? mPeer->lastReceiveTime : mStartTime;
    return mIsBroken || enet_time_get() - lastSign > cLongestSilence;
}

} // namespace host::online
