// Peers that send wrong, too much or nothing at all.

#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kztowerpayloads.h"
#include "tests/engine/networking/session.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using enum MessageType;

// Stands in for the game world and counts the messages that get through to it. The session is
// declared after the world, so it is destroyed first.
class Strangers : public testing::Test, public KZMessageTarget {
protected:
    Strangers() { gpObjectManager->RegisterMessageTarget(this, cGameWorldHandle); }
    ~Strangers() override { gpObjectManager->UnregisterMessageTarget(this, false); }

    void HandleMessage(KZMessage*) override { ++mNumHeard; }

    void Play(bool isServer) {
        mSession.Connect(isServer);
        mSession.FinishHandshake();
    }
    // Builds one packet and delivers it repeatedly within the same moment. The count is reset
    // after the packet is built, so it covers received messages only.
    template <MessageType Type, class Payload>
    u32 CountHeard(Payload* payload, u32 times = 1) {
        const std::string packet = TestSession::MakePacket<Type>(payload, cGameWorldHandle);
        mNumHeard = 0;
        for (u32 i = 0; i < times; ++i)
            mSession.Receive(packet);
        return mNumHeard;
    }
    // Adds a peer to the running game. Unlike the session's Connect, it neither restarts the game
    // nor runs frames.
    static void Connect(KZNetworkConnection* connection) {
        KZGetNetworkGame()->OnConnect({KZNetworkEvent::EventType::Connect, connection, 0, 0, 0, {}});
    }

    NetworkWorld mWorld;
    TestSession mSession;
    u32 mNumHeard = 0;
};

TEST_F(Strangers, SendNoNumbersThatTheGameCannotUse) {
    Play(true);
    // The value 3e38 is finite and fits in an f32, yet it is expected to be dropped. A test for
    // NaN and infinity alone would let it through.
    const std::pair<f32, u32> cases[] = {{-5e4f, 1},    {0.0f, 1},      {NAN, 0},
                                         {INFINITY, 0}, {-INFINITY, 0}, {3e38f, 0}};
    for (const auto& [number, count] : cases) {
        auto* state = KZCreate<KZMessageData_PlayerState>();
        state->mCursorPos.y = number;
        EXPECT_EQ(CountHeard<PlayerState>(state), count) << number;
    }
}

TEST_F(Strangers, MayAskAndActOnlyAsOftenAsAPlayerCould) {
    Play(true);
    // The second round shows that the allowance comes back: 100 of 1000 requests pass, one second
    // goes by, and 100 pass again.
    for (u32 second = 0; second < 2; ++second) {
        EXPECT_EQ(CountHeard<RequestTowerSell>(KZCreate<KZMessageData_TowerSell>(), 1000), 100u);
        gpNetworkManager->Update(1.0f);
    }
    Play(false);
    EXPECT_EQ(CountHeard<TriggerPositionEvent>(KZCreate<KZMessageData_PositionEvent>(), 1000), 200u);
    EXPECT_EQ(CountHeard<MissionEnded>(KZCreate<KZMessageData_MissionEnded>(), 1000), 1000u)
        << "the game itself counts the ends";
}

TEST_F(Strangers, GetAllObjectsAgainOnlyNowAndThen) {
    Play(true);
    // The message type cannot be deduced from an argument, which is why the calls below name
    // operator() explicitly.
    const auto make = []<MessageType Type>() {
        return TestSession::MakePacket<Type>(KZCreate<KZMessageData_PropagatedMessage>());
    };
    const std::string ask = make.operator()<NetworkObjectRefreshAll>();
    const std::string ready = make.operator()<NetworkObjectReadyForRefresh>();
    // Counts the packets sent during 40 pairs of request and readiness. Taking the difference
    // leaves out what the handshake sent.
    const auto countAnswers = [&] {
        const u32 before = mSession.mPeer.mNumSent;
        for (u32 i = 0; i < 40; ++i) {
            mSession.Receive(ask);
            mSession.Receive(ready);
        }
        return mSession.mPeer.mNumSent - before;
    };
    EXPECT_EQ(countAnswers(), 1u);
    gpNetworkManager->Update(1.0f);
    // One second is too short for another answer, so the request stays waiting. The later update
    // answers it outside the counted span, and the count after that is again 0.
    EXPECT_EQ(countAnswers(), 0u);
    gpNetworkManager->Update(5.0f); // which also answers the waiting request
    EXPECT_EQ(countAnswers(), 0u);
    EXPECT_EQ(mSession.mPeer.mSent[0], static_cast<char>(NetworkObjectDeleteAll));
}

TEST_F(Strangers, KeepAnIdlePlaceOnlyUntilItIsNeeded) {
    mSession.Connect(true);
    TestSession::Connection early, late;
    Connect(&early);
    EXPECT_TRUE(early.mIsClosed) << "The first client may still be loading.";
    // Time alone does not close the silent peer. It loses its place only when another connection
    // asks for it.
    gpNetworkManager->Update(60.0f);
    EXPECT_FALSE(mSession.mPeer.mIsClosed);
    Connect(&late);
    EXPECT_TRUE(mSession.mPeer.mIsClosed);
    EXPECT_FALSE(late.mIsClosed);

    // The same fake peer is used again, so the flag from its first removal has to be cleared
    // before the last check.
    mSession.mPeer.mIsClosed = false;
    mSession.Connect(true);
    gpNetworkManager->Update(60.0f); // A slow machine takes this long to load.
    mSession.FinishHandshake();
    gpNetworkManager->Update(60.0f);
    Connect(&early);
    EXPECT_FALSE(mSession.mPeer.mIsClosed) << "Nobody takes the place of a player.";
}

TEST_F(Strangers, DoNotEndTheWaitOfAHostWhenTheyLeave) {
    const KZNetworkGame& game = *KZGetNetworkGame();
    mSession.Connect(true);
    // This peer has not finished the handshake, so its reset closes only its own connection and
    // the host keeps waiting.
    mSession.Receive(TestSession::MakePacket<NetGameReset>(KZCreate<KZMessageData_NetworkBase>()));
    EXPECT_TRUE(mSession.mPeer.mIsClosed);
    {
        TestSession::Connection silent;
        Connect(&silent);
        EXPECT_EQ(game.GetNumConnections(), 1u);
    }
    // The silent connection is already destroyed here, so the event carries a null pointer. The
    // game must still arrive at zero connections and remain in Connecting.
    KZGetNetworkGame()->OnDisconnect({KZNetworkEvent::EventType::Disconnect, nullptr, 0, 0, 0, {}});
    EXPECT_EQ(game.GetNumConnections(), 0u);
    EXPECT_EQ(game.GetStatus(), KZNetworkGame::Status::Connecting);

    Play(true);
    mSession.Receive(TestSession::MakePacket<NetGameReset>(KZCreate<KZMessageData_NetworkBase>()));
    EXPECT_EQ(game.GetStatus(), KZNetworkGame::Status::Offline) << "The end of a match ends the session.";
}

TEST_F(Strangers, CannotMakeAClientWaitForAMissionThatItLacks) {
    // Has to be set before the handshake, in which the settings arrive. The start packet that
    // follows them must not report the mission as missing a second time.
    mSession.mIsMissionPlayable = false;
    mSession.Connect(false);
    mSession.FinishHandshake();
    EXPECT_EQ(mSession.mNumMissing, 1u);
    EXPECT_EQ(KZGetNetworkGame()->GetNumConnections(), 0u);
}

} // namespace
