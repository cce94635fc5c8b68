#pragma once

// The transport of the network, whichever it is: a host is one endpoint of this machine, with a connection to
// each peer. It calls nobody. Its owner asks for its events, which for every host that a KZNetworkMonitor has
// is done by the network manager.
//
// All of it belongs to the Update job. Connections die with their peers, so hold them by safe pointer.

#include "engine/utilities/kzsafeptr.h"
#include "engine/utilities/kzstring.h"

#include <memory>

enum class KZNetworkHostProvider : u32 { None, ENet, Steam, PS4Net, XboxOne };

class KZNetworkConnection : public KZSafePtrType {
public:
    enum class DisconnectMode : u32 {
        Reset,  // at once; the peer is not told
        Now,    // at once; the peer is told
        Normal, // when the peer has answered, which a Disconnect event reports
        Later,  // likewise, after all that was sent has arrived
    };
    virtual void Disconnect(DisconnectMode mode, u32 reason) = 0;

    // True when the transport has taken the data, which it copies. Reliable data arrives in order.
    virtual bool SendReliable(u8 channel, const void* data, u32 size) = 0;
    virtual bool SendUnreliable(u8 channel, const void* data, u32 size) = 0;
    // As many bytes as the text has, 4096 at most: each character beyond ASCII becomes "?", and zeros fill
    // up.
    virtual bool SendReliableString(u8 channel, const KZString& text) = 0;
    // How much the peer has yet to take, in packets of the transport.
    virtual u32 GetNumWaitingPackets() const { return 0; }
    // A peer that does not answer is given up after the first time if it has been asked often, and after the second
    // time in any case.
    virtual void SetTimeout(u32 /*leastMilliseconds*/, u32 /*mostMilliseconds*/) {}

    // For the log.
    virtual KZString GetName() const = 0;
    // IPv4, as it stands in datagrams; 0 when the transport has none.
    virtual u32 GetRemoteAddress() const = 0;

    bool mIsToServer = false; // this machine opened the connection
};

class KZNetworkAddress {
public:
    virtual ~KZNetworkAddress() = default;
    // False when the host cannot be found.
    virtual bool SetHost(const KZString& host, u16 port) = 0;
    virtual void SetFromOctets(u8 a, u8 b, u8 c, u8 d, u16 port) = 0;
    virtual KZString GetHostName() const = 0;
    virtual KZString GetHostIP() const = 0; // "127.0.0.1"
};

// Bytes that have arrived.
class KZNetworkPacket {
public:
    using FreeFunction = void (*)(void* owner);

    KZNetworkPacket() = default;
    // The function frees the owner of the bytes.
    KZNetworkPacket(const void* data, u32 size, void* owner, FreeFunction free)
        : mData(static_cast<const u8*>(data)), mSize(size), mOwner(owner, free) {}

    const u8* GetData() const { return mData; }
    u32 GetSize() const { return mSize; }

private:
    const u8* mData = nullptr;
    u32 mSize = 0;
    std::unique_ptr<void, FreeFunction> mOwner{nullptr, nullptr};
};

struct KZNetworkEvent {
    enum class EventType : u32 { None, Connect, Disconnect, Receive };

    EventType mType = EventType::None;
    // Null for a datagram from outside all connections. A Disconnect may come without it too, when the
    // transport has taken its connection away already.
    KZNetworkConnection* mConnection = nullptr;
    u32 mData = 0;           // the peer's reason for a Disconnect
    u32 mSenderAddress = 0;  // of a datagram, as GetRemoteAddress gives it
    u8 mChannel = 0;         // of a Receive
    KZNetworkPacket mPacket; // of a Receive; who wants to keep it moves it away
};

class KZNetworkHost {
public:
    virtual ~KZNetworkHost() = default;

    // A Connect event follows when the peer has answered, else a Disconnect. Null when there can be no
    // connection.
    virtual KZNetworkConnection* Connect(const KZNetworkAddress& address, u32 channels) = 0;
    virtual std::unique_ptr<KZNetworkAddress> CreateAddress() const = 0;

    // Exchanges data with the network, waiting up to so many milliseconds, and gives the next event.
    virtual KZNetworkEvent Service(u32 timeout) = 0;
    // The next event of those that have arrived already.
    virtual KZNetworkEvent GetNextEvent() = 0;
    // Sends at once what otherwise waits for the next Service.
    virtual void Flush() = 0;

    // To every peer.
    virtual void BroadcastReliable(u8 channel, const void* data, u32 size) = 0;
    virtual void BroadcastUnreliable(u8 channel, const void* data, u32 size) = 0;
    // To every host of the local network that has this one's port. It arrives as a Receive without a
    // connection.
    virtual void SendSubnetDatagram(const void* data, u32 size) = 0;

    // In bytes a second; 0 for no limit.
    virtual void SetBandwidthLimit(u32 incoming, u32 outgoing) = 0;

    // For transports with sessions of their own: the owner has dealt with the event, or is about to stop.
    virtual void OnDisconnectEvent(const KZNetworkEvent& /*event*/) {}
    virtual void NotifyPeersOfShutdown() {}
};
