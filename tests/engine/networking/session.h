/*
 * Runs the real network game against a fake connection, without a socket for the session itself.
 * Connect announces the peer, FinishHandshake feeds in the packets that the other side would send,
 * and Receive passes further packets to the network manager. MakePacket gets its bytes by letting
 * the manager send to a throwaway connection. A NetworkWorld must exist before the session and
 * outlive it, because the destructor still stops the game.
 */
#pragma once

// A session of the network game in which the test plays the other machine.

#include "engine/networking/kznetworkgame.h"
#include "tests/engine/networking/networkworld.h"

#include <arpa/inet.h>
#include <sys/socket.h>

class TestSession : public KZSessionListener {
public:
    // Keeps the latest packet in place of sending it.
    struct Connection : KZNetworkConnection {
        void Disconnect(DisconnectMode, u32) override { mIsClosed = true; }
        bool SendReliable(u8, const void* data, u32 size) override { return Keep(data, size, true); }
        bool SendUnreliable(u8, const void* data, u32 size) override { return Keep(data, size, false); }
        bool SendReliableString(u8, const KZString&) override { return true; }
        KZString GetName() const override { return "peer"; }
        u32 GetRemoteAddress() const override { return 0; }

        // Each send overwrites the bytes of the one before, so only mNumSent tells how many there
        // were. The result is true even after Disconnect, which merely sets a flag.
        bool Keep(const void* data, u32 size, bool isReliable) {
            mSent.assign(static_cast<const char*>(data), size);
            mWasReliable = isReliable;
            ++mNumSent;
            return true;
        }

        std::string mSent;
        bool mWasReliable = false;
        u32 mNumSent = 0;
        bool mIsClosed = false;
    };

    TestSession() { KZNetworkGame::sListener = this; }
    // Stops the game while the listener is still set and mPeer still exists, since members are
    // destroyed after this body.
    ~TestSession() override {
        KZGetNetworkGame()->Stop(0);
        KZNetworkGame::sListener = nullptr;
    }

    KZString GetMissionName() const override { return "mission"; }
    bool IsMissionPlayable(const KZString&) const override { return mIsMissionPlayable; }
    void OnMissionMissing() override { ++mNumMissing; }
    bool IsWorldReady() const override { return true; }

    void Connect(bool isServer) {
        KZNetworkGame* game = KZGetNetworkGame();
        if (isServer)
            game->StartServer(0);
        else
            game->Stop(0);
        // The flag describes the peer and not this machine: when the test runs as a client, the
        // peer is the server. FinishHandshake chooses its packets by it.
        mPeer.mIsToServer = !isServer;
        game->OnConnect({KZNetworkEvent::EventType::Connect, &mPeer, 0, 0, 0, {}});
        RunFrames();
    }
    // Expects Connect to have run. A client gets the settings, then some frames to act on them,
    // and then the start. A server only has to hear that its client has loaded.
    void FinishHandshake() {
        if (mPeer.mIsToServer) {
            Receive(MakePacket<MessageType::NetGameSettings>(KZCreate<KZMessageData_NetworkGameSettings>()));
            RunFrames();
            Receive(MakePacket<MessageType::NetGameStart>(KZCreate<KZMessageData_NetworkBase>()));
        } else {
            Receive(MakePacket<MessageType::NetGameLoaded>(KZCreate<KZMessageData_NetworkGameLoaded>()));
        }
        RunFrames();
    }

    template <MessageType Type, class Payload>
    static std::string MakePacket(Payload* payload, RuntimeHandle target = cNetworkGameHandle) {
        // The keeper lives only for this call, so the bytes must have been sent to it by the time
        // Send returns.
        Connection keeper;
        payload->mMessageTarget = target;
        payload->mConnection = &keeper;
        // Only some payloads have this member, so the check lets one template serve them all.
        if constexpr (requires { payload->mPropagated; })
            payload->mPropagated = true;
        NetworkWorld::Send(Type, payload);
        return keeper.mSent;
    }
    // Sends the packet from outside any connection, as machines do that search for games.
    static void SendDatagram(u16 port, const std::string& packet) {
        const int sender = socket(AF_INET, SOCK_DGRAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const std::string bytes = std::string(4, '\0') + packet;
        sendto(sender, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&address),
               sizeof address);
        close(sender);
    }
    void Receive(std::string_view packet) { Receive(packet, &mPeer); }
    // The event points into the caller's bytes, which have to stay alive during the call. Passing
    // another connection makes the packet come from a peer that the game may not know.
    static void Receive(std::string_view packet, KZNetworkConnection* connection) {
        gpNetworkManager->DispatchReceivedMessage(
            {KZNetworkEvent::EventType::Receive,
             connection,
             0,
             0,
             0,
             {packet.data(), static_cast<u32>(packet.size()), nullptr, nullptr}});
    }

    Connection mPeer;
    bool mIsMissionPlayable = true;
    u32 mNumMissing = 0;

private:
    // These frames pass no time, so limits that depend on time change only when a test updates the
    // manager itself.
    static void RunFrames() {
        for (u32 i = 0; i < 3; ++i)
            NetworkWorld::Update();
    }
};
