/*
 * Sends messages through real connections and also hands packets straight to the receiving code,
 * to check what arrives and what is refused. Payloads are addressed to a listener that is
 * registered under a fixed handle, and it notes what gets through. A recorder catches a packet
 * that was really sent, which the tests then damage or replay with another sender. Other tests
 * cover broadcasts, two processes that exchange numbered messages, packets from outside a
 * connection, and raw data.
 */
#include "engine/messages/kzgamepayloads.h"
#include "engine/networking/kznetworkgame.h"
#include "tests/engine/networking/session.h"
#include "tests/reports.h"

#include <gmock/gmock.h>
#include <zlib.h>

#include <cstring>

#include <sys/wait.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Some objects of the game have the same handle on all machines. The listener takes the place of one.
constexpr RuntimeHandle cListenerHandle = cGameWorldHandle;

// Records the messages that arrive from the network.
class Listener : public KZMessageTarget {
public:
    explicit Listener(RuntimeHandle handle = cListenerHandle) {
        gpObjectManager->RegisterMessageTarget(this, handle);
    }
    ~Listener() override { gpObjectManager->UnregisterMessageTarget(this, false); }

    // Notes the content where a test needs it: the mission, the number that was sent as text, or
    // the address. Of other messages it notes the name of the type.
    void HandleMessage(KZMessage* message) override {
        if (const auto* settings = KZRead<MessageType::NetGameSettings>(message))
            mNotes.emplace_back(settings->mMissionName.GetView());
        else if (const auto* mismatch = KZRead<MessageType::NetGameVersionMismatch>(message))
            mNumbers.push_back(static_cast<u32>(mismatch->mMismatchDescription.ToInt()));
        else if (const auto* status = KZRead<MessageType::NetGameHostStatus>(message))
            mNotes.push_back(std::to_string(status->mHostAddress));
        else
            mNotes.emplace_back(KZMessageManager::GetMessageTypeName(message->mType));
    }
    std::vector<std::string> TakeNotes() { return std::exchange(mNotes, {}); }

    std::vector<std::string> mNotes;
    std::vector<u32> mNumbers;
};

// Keeps the latest packet, so that no message is made of it.
class Recorder : public TestMonitor {
public:
    bool OnNetEvent(KZNetworkEvent& event) override {
        mPacket.assign(reinterpret_cast<const char*>(event.mPacket.GetData()), event.mPacket.GetSize());
        return true;
    }
    std::string mPacket;
};

template <class Payload>
Payload* NewPayload(KZNetworkConnection* connection) {
    auto* payload = KZCreate<Payload>();
    payload->mMessageTarget = cListenerHandle;
    payload->mConnection = connection;
    payload->mIsReliable = true;
    // Holds only for payload classes that have this field, so one template serves them all.
    if constexpr (requires { payload->mPropagated; })
        payload->mPropagated = true; // as the network game has decided
    return payload;
}

KZMessageData_NetworkGameSettings* NewSettings(KZNetworkConnection* connection, const std::string& mission) {
    auto* payload = NewPayload<KZMessageData_NetworkGameSettings>(connection);
    payload->mMissionName = mission.c_str();
    return payload;
}

KZNetworkEvent MakeEvent(const std::string& packet, KZNetworkConnection* connection) {
    KZNetworkEvent event;
    event.mType = KZNetworkEvent::EventType::Receive;
    event.mConnection = connection;
    event.mPacket = KZNetworkPacket(packet.data(), static_cast<u32>(packet.size()), nullptr, nullptr);
    return event;
}

TEST(NetworkMessages, ArriveOrChangeNothing) {
    const ExpectedAssertions expected;
    NetworkWorld world;
    Listener listener;
    Recorder server;
    TestMonitor client;
    KZNetworkConnection* toServer = world.StartClient(&client, world.StartServer(&server));
    ASSERT_TRUE(world.UpdateUntil([&] { return server.mConnection && client.mConnection; }));
    KZNetworkConnection* toClient = server.mConnection;
    EXPECT_TRUE(toServer->mIsToServer);
    EXPECT_FALSE(toClient->mIsToServer);

    // Goes over the network once to get the bytes of a valid packet. The recorder keeps them from
    // becoming a message, so the listener has heard nothing yet.
    world.Send(MessageType::NetGameSettings, NewSettings(toServer, "Dusk"));
    ASSERT_TRUE(world.UpdateUntil([&] { return !server.mPacket.empty(); }));
    const std::string good = server.mPacket;
    // Hands a packet to the manager as if it had come from the given connection, and returns what
    // the listener heard of it. An empty result means that the packet was refused.
    const auto hear = [&](const std::string& packet, KZNetworkConnection* from) {
        gpNetworkManager->DispatchReceivedMessage(MakeEvent(packet, from));
        return listener.TakeNotes();
    };
    EXPECT_THAT(hear(good, toClient), ElementsAre("Dusk"));

    // A packet consists of the message type, and the key, class and record of the payload.
    for (size_t size = 0; size < good.size(); ++size)
        EXPECT_THAT(hear(good.substr(0, size), toClient), IsEmpty()) << size;
    // Overwrites 4 bytes of a copy. The type is at 0 and the hash of the payload's class at 12.
    const auto change = [&good](size_t position, u32 value) {
        std::string packet = good;
        std::memcpy(&packet[position], &value, sizeof value);
        return packet;
    };
    // Each entry spoils one thing and leaves the rest valid. The length of the mission name stands
    // in the 4 bytes before its text, and the target handle is the last field, so it is found by
    // counting back from the end.
    const std::string damaged[] = {
        good + "x",
        change(0, 1000000),                                                 // a type that does not exist
        change(0, static_cast<u32>(MessageType::TowerSpawn)),               // another payload
        change(0, static_cast<u32>(MessageType::QuitApplication)),          // none of the network's
        change(12, KZNetworkManager::cTypeHash),                            // no data
        change(12, KZMessageData_PlayerState::cTypeHash),                   // other data
        change(20, 0),                                                      // another layout
        change(good.find("Dusk") - 4, 0x7FFFFFFF),                          // a false length
        change(good.size() - sizeof(RuntimeHandle), cNetworkManagerHandle), // would go back and forth
    };
    for (const std::string& packet : damaged)
        EXPECT_THAT(hear(packet, toClient), IsEmpty()) << &packet - damaged;
    // The damaged packets must not have upset the manager or the connection.
    EXPECT_THAT(hear(good, toClient), ElementsAre("Dusk"));
    EXPECT_THAT(hear(good, nullptr), IsEmpty()) << "from nobody who is connected";

    // Some messages are accepted only from the host, and others only from a client.
    server.mPacket.clear();
    world.Send(MessageType::NetworkObjectDeleteAll, NewPayload<KZMessageData_PropagatedMessage>(toServer));
    ASSERT_TRUE(world.UpdateUntil([&] { return !server.mPacket.empty(); }));
    std::string order = server.mPacket;
    TestSession session;
    for (const bool isServer : {false, true}) {
        session.Connect(isServer);
        session.FinishHandshake();
        for (const MessageType type :
             {MessageType::NetworkObjectDeleteAll, MessageType::NetworkObjectRefreshAll}) {
            // Replaces just the lowest byte of the type, which is enough while the two types
            // differ in nothing else. They share a payload class, so the rest of the packet fits
            // both.
            order[0] = static_cast<char>(type);
            // A server hears the refresh but not the deletion, and for a client it is the other
            // way round. The comparison yields true or false, which stands for one note or none.
            EXPECT_EQ(hear(order, &session.mPeer).size(),
                      isServer == (type == MessageType::NetworkObjectRefreshAll));
        }
    }

    // A message that fits into no packet is not sent at all.
    server.mPacket.clear();
    // The name alone is as long as the buffer, so there is no room for the other fields.
    world.Send(MessageType::NetGameSettings,
               NewSettings(toServer, std::string(KZNetworkManager::cBufferSize, 'x')));
    world.Send(MessageType::NetGameSettings, NewSettings(toServer, "small"));
    ASSERT_TRUE(world.UpdateUntil([&] { return !server.mPacket.empty(); }));
    // Both were sent as reliable, so the large one would have been recorded first if it had gone
    // out.
    EXPECT_THAT(hear(server.mPacket, toClient), ElementsAre("small"));
}

TEST(NetworkMessages, ReachAllPeersAtOnce) {
    NetworkWorld world;
    TestMonitor server;
    Recorder clients[2];
    const u16 port = world.StartServer(&server, 2);
    for (Recorder& client : clients)
        world.StartClient(&client, port);
    // A broadcast reaches those who are connected when it is sent, so both clients have to be
    // there first.
    ASSERT_TRUE(world.UpdateUntil([&] { return server.mNumConnects == 2; }));
    auto* payload = NewSettings(nullptr, "Dusk");
    payload->mIsBroadcast = true;
    payload->mIsSubnetBroadcast = true; // a broadcast to all peers takes precedence
    // The payload has no connection, and the host says whose peers are meant.
    payload->mHost = server.GetHost();
    world.Send(MessageType::NetGameSettings, payload);
    EXPECT_TRUE(
        world.UpdateUntil([&] { return !clients[0].mPacket.empty() && !clients[1].mPacket.empty(); }));
}

// Both sides send as fast as they can, and check the numbers of what they get.
bool ExchangeMessages(TestMonitor& monitor, Listener& listener) {
    constexpr u32 cCount = 10000;
    constexpr u32 cBatch = 100;
    u32 numSent = 0;
    // Each turn sends up to 100 messages and then lets the network run, so 10000 take at least 100
    // turns. Sending starts once the monitor has a connection, and the turn that sends the last
    // batch can also be the one that finishes.
    const bool ok = NetworkWorld::UpdateUntil([&] {
        if (!monitor.mConnection)
            return false;
        for (u32 end = std::min(numSent + cBatch, cCount); numSent < end; ++numSent) {
            auto* numbered = NewPayload<KZMessageData_NetworkGameVersionMismatch>(monitor.mConnection);
            numbered->mMismatchDescription = KZFormat("%u", numSent);
            NetworkWorld::Send(MessageType::NetGameVersionMismatch, numbered);
        }
        return numSent == cCount && listener.mNumbers.size() == cCount;
    });
    // The number at each position must be the position itself, so a lost, repeated or swapped
    // message shows up here. This is checked after a timeout too.
    for (u32 i = 0; i < listener.mNumbers.size(); ++i) {
        if (listener.mNumbers[i] != i)
            return false;
    }
    return ok;
}

TEST(NetworkMessages, CrossBetweenTwoProgramsInOrder) {
    NetworkWorld world;
    Listener listener;
    TestMonitor server;
    const u16 port = world.StartServer(&server);
    // The child gets a copy of the world and the listener, so each process counts just what it has
    // received itself.
    const pid_t other = fork();
    if (other == 0) {
        gpNetworkManager->RemoveMonitor(&server); // it belongs to the parent process
        TestMonitor client;
        world.StartClient(&client, port);
        const bool ok = ExchangeMessages(client, listener);
        // The last messages may still be waiting when the child has received everything, and they
        // would be lost if it ended then.
        const auto isAllTaken = [&] { return client.mConnection->GetNumWaitingPackets() == 0; };
        // Leaves without running destructors or the rest of the tests. The status tells the parent
        // whether the child's half went well.
        _exit(ok && world.UpdateUntil(isAllTaken) ? 0 : 1);
    }
    EXPECT_TRUE(ExchangeMessages(server, listener));
    int status = -1;
    // The parent has to keep the network running, because the child waits until its packets have
    // been taken.
    EXPECT_TRUE(world.UpdateUntil([&] { return waitpid(other, &status, WNOHANG) == other; }));
    EXPECT_EQ(status, 0);
}

// The message that such a packet becomes contains its sender's address.
TEST(NetworkMessages, ComeFromOutsideAConnectionForTheGameSearchOnly) {
    NetworkWorld world;
    Listener search(cNetworkGameSearchHandle);
    TestMonitor server;
    const u16 port = world.StartServer(&server);
    // The first packet has the right target but a type that is not accepted from outside. If it
    // got through, the name of its type would be among the notes.
    for (const std::string& packet :
         {TestSession::MakePacket<MessageType::NetGameStart>(KZCreate<KZMessageData_NetworkBase>(),
                                                             cNetworkGameSearchHandle),
          TestSession::MakePacket<MessageType::NetGameHostStatus>(
              KZCreate<KZMessageData_NetworkGameHostStatus>(), cNetworkGameSearchHandle)})
        TestSession::SendDatagram(port, packet);
    ASSERT_TRUE(world.UpdateUntil([&] { return !search.mNotes.empty(); }));
    EXPECT_THAT(search.TakeNotes(), ElementsAre(std::to_string(htonl(INADDR_LOOPBACK))));
}

// Global because the handler below captures nothing.
std::vector<std::string> sRawData;

TEST(NetworkMessages, BringRawData) {
    const ExpectedAssertions expected;
    NetworkWorld world;
    KZNetworkGame game;
    const std::string text(100000, 'a');
    std::string packed(1000, '\0');
    // Holds the size of the buffer before the call and the size of the compressed data after it.
    // If 1000 bytes were too few, compress would not return Z_OK.
    uLongf packedSize = packed.size();
    ASSERT_EQ(compress(reinterpret_cast<Bytef*>(packed.data()), &packedSize,
                       reinterpret_cast<const Bytef*>(text.data()), text.size()),
              Z_OK);
    packed.resize(packedSize);
    // Returns whether the game has claimed the packet. What the handler got is in sRawData, which
    // is cleared first so that nothing is left from the packet before.
    const auto receive = [&](const std::string& packet) {
        sRawData.clear();
        KZNetworkEvent event = MakeEvent(packet, nullptr);
        return game.OnNetEvent(event);
    };
    const auto word = [](u32 value) { return std::string(reinterpret_cast<char*>(&value), sizeof value); };
    const std::string raw = word(static_cast<u32>(MessageType::NetGameRawData));
    const std::string compressed = word(static_cast<u32>(MessageType::NetGameCompressedData));
    const auto size = static_cast<u32>(text.size());

    // There is no handler yet, and the packet is claimed all the same.
    EXPECT_TRUE(receive(compressed + word(size) + packed));
    game.mRawDataHandler = [](const u8* data, u32 count) {
        sRawData.emplace_back(reinterpret_cast<const char*>(data), count);
    };
    // A type without any data is not claimed, and neither is a packet of another type.
    EXPECT_FALSE(receive(raw));
    EXPECT_FALSE(receive(word(static_cast<u32>(MessageType::NetGameStart)) + "text"));
    EXPECT_TRUE(receive(raw + "text"));
    EXPECT_THAT(sRawData, ElementsAre("text"));
    // Compressed data has the unpacked size between the type and the zlib stream.
    EXPECT_TRUE(receive(compressed + word(size) + packed));
    EXPECT_THAT(sRawData, ElementsAre(text));
    // The unpacked size is one too small, one too large or the largest possible number. Then the
    // stream is missing or cut off after 20 bytes, and the last entry is too short even for the
    // size.
    for (const std::string& damaged : {word(size - 1) + packed, word(size + 1) + packed, word(~0u) + packed,
                                       word(size), word(size) + packed.substr(0, 20), std::string("abc")}) {
        // Damaged data is still claimed, but no part of it reaches the handler.
        EXPECT_TRUE(receive(compressed + damaged));
        EXPECT_THAT(sRawData, IsEmpty());
    }
}

} // namespace
