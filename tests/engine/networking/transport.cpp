/*
 * Sends real ENet traffic over the loopback address between two hosts in one process. Both belong
 * to the same network manager, so updating the world moves both ends, and each test waits for a
 * condition instead of counting frames. The monitors record what arrives and who leaves.
 */
#include "tests/engine/networking/networkworld.h"

#include <enet/enet.h>
#include <enet/time.h>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class Reader : public TestMonitor {
public:
    bool OnNetEvent(KZNetworkEvent& event) override {
        // The size is passed along, so zero bytes inside or at the end of a packet are kept and
        // can be compared.
        mTexts.emplace_back(reinterpret_cast<const char*>(event.mPacket.GetData()), event.mPacket.GetSize());
        return true;
    }
    std::vector<std::string> mTexts;
};

TEST(Transport, SendsTextAsAscii) {
    NetworkWorld world;
    Reader server;
    TestMonitor client;
    KZNetworkConnection* connection = world.StartClient(&client, world.StartServer(&server));
    // StartClient returns before the connection is made, and sending is refused until then. The
    // text is not kept for later either, as only three texts arrive.
    EXPECT_FALSE(connection->SendReliable(0, "early", 5));
    ASSERT_TRUE(world.UpdateUntil([&] { return client.mConnection; }));
    connection->SendReliableString(0, "h\u00e9llo");
    connection->SendReliableString(0, "");
    connection->SendReliableString(0, std::string(5000, 'x').c_str());
    ASSERT_TRUE(world.UpdateUntil([&] { return server.mTexts.size() == 3; }));
    // The accented letter becomes a question mark, and five characters plus the closing zero make
    // 6 bytes. The empty string arrives as a packet of no bytes. Of 5000 characters 4095 remain,
    // which makes 4096 bytes with the zero.
    EXPECT_THAT(server.mTexts,
                ElementsAre(std::string("h?llo\0", 6), "", std::string(4095, 'x') + std::string(1, '\0')));
}

TEST(Transport, GoesOnWhenTheMachinesClockIsSet) {
    NetworkWorld world;
    Reader server;
    TestMonitor client;
    KZNetworkConnection* connection = world.StartClient(&client, world.StartServer(&server));
    ASSERT_TRUE(world.UpdateUntil([&] { return client.mConnection; }));
    // The clock jumps an hour ahead and then back. For the step back, the cast wraps -3600000 to a
    // large u32, and adding that subtracts an hour modulo 2^32.
    for (const i32 seconds : {3600, -3600}) {
        // ENet's time is the machine's, less a number that stays the same.
        const auto setClock = [=] { enet_time_set(enet_time_get() + static_cast<u32>(1000 * seconds)); };
        const size_t numTexts = server.mTexts.size();
        connection->SendReliable(0, "before", 6);
        // Flushing puts the first packet on its way before the jump, so its acknowledgement is
        // handled under the changed clock.
        client.GetHost()->Flush();
        setClock();
        connection->SendReliable(0, "after", 5);
        client.GetHost()->Flush();
        ASSERT_TRUE(world.UpdateUntil([&] { return server.mTexts.size() == numTexts + 2; }));
        ASSERT_TRUE(world.UpdateUntil([&] { return connection->GetNumWaitingPackets() == 0; }));
    }
    EXPECT_EQ(client.mNumDisconnects + server.mNumDisconnects, 0u);
}

// The server has room for one peer, and several use it one after the other.
TEST(Transport, ForgetsConnectionsWithTheirPeers) {
    using DisconnectMode = KZNetworkConnection::DisconnectMode;
    NetworkWorld world;
    TestMonitor server;
    const u16 port = world.StartServer(&server);
    u32 numServerDisconnects = 0;
    for (const DisconnectMode mode : {DisconnectMode::Normal, DisconnectMode::Later, DisconnectMode::Now}) {
        TestMonitor client;
        world.StartClient(&client, port);
        // The safe pointers are empty again after every round, so this waits for the new
        // connection and cannot be satisfied by the previous one.
        ASSERT_TRUE(world.UpdateUntil([&] { return client.mConnection && server.mConnection; }));
        EXPECT_EQ(server.mConnection->GetRemoteAddress(), client.mConnection->GetRemoteAddress());
        // The 7 travels with the disconnection and reaches the server as its reason, whichever
        // mode is used.
        client.mConnection->Disconnect(mode, 7);
        ++numServerDisconnects;
        ASSERT_TRUE(world.UpdateUntil([&] { return server.mNumDisconnects == numServerDisconnects; }));
        EXPECT_EQ(server.mReason, 7u);
        EXPECT_FALSE(server.mConnection);
        ASSERT_TRUE(world.UpdateUntil([&] { return !client.mConnection; }));
    }
    // The place is also free again after the server has disconnected a peer.
    for (u32 i = 1; i <= 3; ++i) {
        TestMonitor client;
        world.StartClient(&client, port);
        ASSERT_TRUE(world.UpdateUntil([&] { return client.mConnection && server.mConnection; }));
        server.mConnection->Disconnect(DisconnectMode::Now, 9);
        // The connection object still exists right after the disconnection but refuses to send. It
        // is gone once the client has heard of it.
        EXPECT_FALSE(server.mConnection->SendReliable(0, "late", 4));
        ASSERT_TRUE(world.UpdateUntil([&] { return client.mNumDisconnects == 1; }));
        EXPECT_EQ(client.mReason, 9u);
        EXPECT_FALSE(server.mConnection);
    }
    // The count is still 3 from the first loop: a server that disconnects a peer with Now gets no
    // OnDisconnect for it.
    EXPECT_EQ(server.mNumDisconnects, numServerDisconnects);
}

} // namespace
