// Takes any bytes for a packet to a session that has no game world. The first byte says who sends it, the host, a
// client or a stranger, and whether the handshake is over. Unless the peer's packet has ended the session, a good
// packet after it must still arrive.

#include "engine/messages/kzgamepayloads.h"
#include "tests/engine/networking/session.h"
#include "tests/fuzzing.h"

#include <cstring>

namespace {

// Bits that can be combined: 5 is a packet from the host during the handshake, and 0 is one from a
// client after it. The other bits of the first byte have no effect.
enum Situation : char { cFromHost = 1, cFromStranger = 2, cInHandshake = 4 };

class Listener : public KZMessageTarget {
public:
    void HandleMessage(KZMessage*) override { ++mCount; }

    u32 mCount = 0;
};

class Packets : public FuzzTarget {
public:
    Packets() {
        for (const char* listener : {"Screen", "Debugger", "File"})
            gpLog->RemoveListener(listener);
        gpLog->AddListener(
            "fuzzer",
            [this](KZLogCategory, KZLogLevel, const char* text) {
                // This text ties the fuzzer to the wording of the network code's warning. If that
                // wording changes, dropped packets count as accepted.
                mWasDropped |= std::strstr(text, " bytes from ") != nullptr;
            },
            KZLogLevel::Warning);
        // The listener stands in for the game world, to which the good packet is addressed.
        gpObjectManager->RegisterMessageTarget(&mListener, cGameWorldHandle);
    }
    ~Packets() override {
        gpObjectManager->UnregisterMessageTarget(&mListener, false);
        gpLog->RemoveListener("fuzzer");
    }

private:
    template <MessageType Type, class Payload = KZMessageData_NetworkBase>
    static std::string MakeSeed(int situation, RuntimeHandle target = cNetworkGameHandle) {
        // The same layout that Run takes apart: one byte for the situation, then the packet.
        return static_cast<char>(situation) + TestSession::MakePacket<Type>(KZCreate<Payload>(), target);
    }

    std::vector<std::string> MakeSeeds() override {
        using enum MessageType;
        return {MakeSeed<NetGameReadyForSettings>(cInHandshake),
                MakeSeed<NetGameSettings, KZMessageData_NetworkGameSettings>(cFromHost | cInHandshake),
                MakeSeed<NetGameLoaded, KZMessageData_NetworkGameLoaded>(cInHandshake),
                MakeSeed<NetGameVersionMismatch, KZMessageData_NetworkGameVersionMismatch>(cFromHost),
                MakeSeed<NetGameReset>(0),
                MakeSeed<NetGameState, KZMessageData_NetworkGameState>(cFromHost),
                MakeSeed<NetworkObjectRefreshAll, KZMessageData_PropagatedMessage>(0),
                MakeSeed<NetworkObjectDeleteAll, KZMessageData_PropagatedMessage>(cFromHost),
                MakeSeed<NetGameRequestHostStatus>(cFromStranger, cNetworkGameSearchHandle),
                MakeSeed<NetGameHostStatus, KZMessageData_NetworkGameHostStatus>(cFromStranger,
                                                                                 cNetworkGameSearchHandle),
                char{cFromHost} + mGoodPacket};
    }

    bool Run(std::string_view bytes) override {
        if (bytes.empty())
            return false;
        const char situation = bytes[0];
        // The session plays the opposite side: it is the server unless the packet comes from the
        // host.
        mSession.Connect(!(situation & cFromHost));
        if (!(situation & cInHandshake))
            mSession.FinishHandshake();
        mWasDropped = false;
        // A stranger's packet has no connection.
        TestSession::Receive(bytes.substr(1), situation & cFromStranger ? nullptr : &mSession.mPeer);
        // Read before the updates, so that warnings from handling the message do not count as a
        // drop.
        const bool isAccepted = !mWasDropped;
        gpMessageManager->Update(0.1f);
        NetworkWorld::Update();
        if (situation & cInHandshake)
            return isAccepted;

        // The input may itself have been a valid message to the listener, so only the difference
        // counts.
        const u32 before = mListener.mCount;
        mSession.Receive(mGoodPacket);
        // A stranger must not be able to end the session, so a lost connection is an excuse only
        // for the peer's own packets.
        const bool hasPeerLeft = !(situation & cFromStranger) && KZGetNetworkGame()->GetNumConnections() == 0;
        Require(mListener.mCount == before + 1 || hasPeerLeft, "The session goes on.");
        return isAccepted;
    }

    NetworkWorld mWorld;
    TestSession mSession;
    Listener mListener;
    bool mWasDropped = false;
    const std::string mGoodPacket = TestSession::MakePacket<MessageType::PlayerState>(
        KZCreate<KZMessageData_PlayerState>(), cGameWorldHandle);
};

} // namespace

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<Packets>();
}
