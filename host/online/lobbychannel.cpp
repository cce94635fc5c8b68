#include "host/online/lobbychannel.h"

namespace host::online {

namespace {

constexpr u8 cUnreliableChannel = 1;
// In milliseconds. On a bad network, several attempts in a row may fail, each of which takes a second.
constexpr u32 cLongestSilence = 10000;
constexpr u32 cLongestSilenceAtFirst = 6000; // The other end may not exist.

} // namespace

LobbyChannel::LobbyChannel(ENetPeer* peer, const Identity* identity, Session::Role role)
    : mPeer(peer), mSession(identity, role) {
    enet_peer_timeout(peer, 0, cLongestSilence, cLongestSilence); // ENet would end a fast connection sooner.
}

void LobbyChannel::Send(const LobbyMessage& message) {
    const bool isPeerPacket =
        message.kind == LobbyMessage::Kind::ToServer || message.kind == LobbyMessage::Kind::ToClient;
    const u8 channel = isPeerPacket && !message.flag ? cUnreliableChannel : cRequestChannel;
    SendPacket(mPeer, mSession.Seal(channel, Encode(message)), channel);
}

std::optional<LobbyMessage> LobbyChannel::Receive(const ENetEvent& event) {
    const PacketPointer packet(event.packet);
    mLastPacketTime = GetENetTime();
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

// ENet's own time-out may come many seconds later.
bool LobbyChannel::IsBroken() const {
    const u32 now = GetENetTime(), lastAcknowledgement = mPeer->lastReceiveTime;
    u32 silence = ENET_TIME_DIFFERENCE(now, mLastPacketTime);
    if (HasKeys() && lastAcknowledgement != 0)
        silence = std::min(silence, ENET_TIME_DIFFERENCE(now, lastAcknowledgement));
    const bool hasAnswered = lastAcknowledgement != 0 || mPeer->state == ENET_PEER_STATE_CONNECTED;
    return mIsBroken || silence > (hasAnswered ? cLongestSilence : cLongestSilenceAtFirst);
}

} // namespace host::online
