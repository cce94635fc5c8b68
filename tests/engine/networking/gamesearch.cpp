/*
 * Feeds made-up answers to a game search as datagrams and checks the list that it builds from
 * them. The watcher counts the update messages, which tells the test when an answer has been
 * processed.
 */
#include "engine/networking/kzenetgamesearch.h"

#include "tests/engine/networking/session.h"
#include "tests/ownnetwork.h"

#include <gtest/gtest.h>

namespace {

class Watcher : public KZMessageTarget {
public:
    void RegisterMessages() override { Subscribe(MessageType::NetGameSearchResultsUpdated); }
    void HandleMessage(KZMessage* message) override {
        mNumUpdates += message->mType == MessageType::NetGameSearchResultsUpdated;
    }
    u32 mNumUpdates = 0;
};

std::string MakeAnswer(const char* hostName) {
    auto* status = KZCreate<KZMessageData_NetworkGameHostStatus>();
    status->mHostName = hostName;
    return TestSession::MakePacket<MessageType::NetGameHostStatus>(status, cNetworkGameSearchHandle);
}

TEST(GameSearch, ListsTheGamesThatAnswer) {
    SKIP_WITHOUT_OWN_NETWORK();
    NetworkWorld world;
    auto* search = KZCreate<KZENetGameSearch>();
    auto* watcher = KZCreate<Watcher>();
    u16 port = static_cast<u16>(20000 + getpid() % 20000);
    // Goes on to the next port until the server could be started.
    while (!search->IsServing())
        search->StartSearchServer(++port);
    search->SendSearchRequest({}, 0);

    TestSession::SendDatagram(port, MakeAnswer("lantern.station.example"));
    ASSERT_TRUE(world.UpdateUntil([&] { return watcher->mNumUpdates == 1; }));
    ASSERT_EQ(search->GetResults().size(), 1u);
    const auto& [address, result] = *search->GetResults().begin();
    // The bytes 127, 0, 0, 1 in network order, read as a little-endian number.
    EXPECT_EQ(address, 0x0100007Fu); // that of the sender, which cannot know its own
    EXPECT_STREQ(result.mName.GetUtf8Ptr(), "lantern");

    TestSession::SendDatagram(port, MakeAnswer("127.0.0.1"));
    ASSERT_TRUE(world.UpdateUntil([&] { return watcher->mNumUpdates == 2; }));
    // The second answer comes from the same address and replaces the first entry.
    ASSERT_EQ(search->GetResults().size(), 1u);
    // A host name is cut at its first dot, but a numeric address stays whole instead of becoming
    // "127".
    EXPECT_STREQ(search->GetResults().begin()->second.mName.GetUtf8Ptr(), "127.0.0.1");

    search->StopSearchServer();
    EXPECT_FALSE(search->IsServing());
    gpObjectManager->AddToDeleteList(search);
    gpObjectManager->AddToDeleteList(watcher);
}

} // namespace
