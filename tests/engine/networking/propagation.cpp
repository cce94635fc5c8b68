/*
 * Records whether a message is handled here, sent to the peer or dropped, depending on the role
 * and on how far the session has come. Try posts the message locally or feeds it in as a packet,
 * and builds its note from what HandleMessage and the fake peer have recorded.
 */
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kztowerpayloads.h"
#include "tests/engine/networking/session.h"

#include <gtest/gtest.h>

namespace {

using enum MessageType;

// Tries a decision of the host, a request and a player's state, and notes for each: d for delivered here, s for
// sent, u for sent unreliably, and - for neither.
class Propagation : public testing::Test, public KZMessageTarget {
protected:
    Propagation() { gpObjectManager->RegisterMessageTarget(this, cGameWorldHandle); }
    ~Propagation() override { gpObjectManager->UnregisterMessageTarget(this, false); }

    void HandleMessage(KZMessage*) override { mNotes += 'd'; }

    template <MessageType Type, class Payload>
    std::string Try(KZNetworkConnection* sender) {
        // Both records start empty, so the note tells of this message alone. No frame runs before
        // they are read, so delivery and sending must happen within the call.
        mSession.mPeer.mSent = mNotes = "";
        if (sender)
            TestSession::Receive(TestSession::MakePacket<Type>(KZCreate<Payload>(), cGameWorldHandle),
                                 sender);
        else
            KZPost<Type>(cNoHandle, cGameWorldHandle, KZCreate<Payload>());
        if (!mSession.mPeer.mSent.empty())
            mNotes += mSession.mPeer.mWasReliable ? 's' : 'u';
        return mNotes.empty() ? "-" : mNotes;
    }
    std::string TryAll(KZNetworkConnection* sender) {
        std::string notes = Try<MobDied, KZMessageData_MobDied>(sender);
        notes += " " + Try<RequestTowerSell, KZMessageData_TowerSell>(sender);
        return notes + " " + Try<PlayerState, KZMessageData_PlayerState>(sender);
    }

    NetworkWorld mWorld;
    TestSession mSession;
    std::string mNotes;
};

TEST_F(Propagation, FollowsTheDeliveryFlags) {
    EXPECT_EQ(TryAll(nullptr), "d d d");
    // A server's own "ds d du" means that its decision is handled and sent reliably, its request
    // stays local, and its state is handled and sent unreliably. A client's request is only sent.
    const struct {
        bool mIsServer;
        const char *mOwn, *mReceived;
    } cases[] = {{true, "ds d du", "- d d"}, {false, "- s du", "d - d"}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.mIsServer ? "server" : "client");
        mSession.Connect(each.mIsServer);
        EXPECT_EQ(TryAll(nullptr), "d d d");
        EXPECT_EQ(TryAll(&mSession.mPeer), "- - -");

        mSession.FinishHandshake();
        EXPECT_EQ(TryAll(nullptr), each.mOwn);
        EXPECT_EQ(TryAll(&mSession.mPeer), each.mReceived);
        // A connection that never went through OnConnect is ignored even while a session is
        // running.
        TestSession::Connection stranger;
        EXPECT_EQ(TryAll(&stranger), "- - -");
    }
}

// Sequence numbers have 16 bits, so 0 follows 65535. From 5000 to 40000 is 35000 steps, more than
// half of 65536, so 40000 counts as the older one.
TEST(GameState, SequenceNumbersWrap) {
    EXPECT_TRUE(KZNetworkGame::IsSequenceNewer(0, 65535));
    EXPECT_FALSE(KZNetworkGame::IsSequenceNewer(40000, 5000));
}

} // namespace
