#include "engine/networking/kzenetgamesearch.h"

#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"
#include "tests/engine/networking/networkworld.h"
#include "tests/ownnetwork.h"

#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <sys/socket.h>

namespace {

class Watcher : public KZMessageTarget {
public:
    void RegisterMessages() override { Subscribe(MessageType::NetGameSearchResultsUpdated); }
    void HandleMessage(KZMessage* message) override {
        mNumUpdates += message->mType == MessageType::NetGameSearchResultsUpdated;
    }
    u32 mNumUpdates = 0;
};

// What another machine's answer looks like on the wire.
std::string MakeAnswer(const char* hostName) {
    auto* status = KZCreate<KZMessageData_NetworkGameHostStatus>();
    status->mMessageTarget = cNetworkGameSearchHandle;
    status->mHostName = hostName;
    KZMessageData<KZMessageData_NetworkGameHostStatus*> data(0);
    data.Value() = status;
    KZStream stream;
    KZSerializeContext context;
    stream.AllocateBuffer(4096);
    const u32 words[] = {0, static_cast<u32>(MessageType::NetGameHostStatus)};
    EXPECT_TRUE(stream.Write(words, sizeof words) && data.Serialize(&context, &stream, true));
    return {reinterpret_cast<const char*>(stream.GetBuffer()), stream.GetPosition()};
}

void SendDatagram(u16 port, const std::string& bytes) {
    const int sender = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    sendto(sender, bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&address),
           sizeof address);
    close(sender);
}

TEST(GameSearch, ListsTheGamesThatAnswer) {
    SKIP_WITHOUT_OWN_NETWORK();
    NetworkWorld world;
    auto* search = KZCreate<KZENetGameSearch>();
    auto* watcher = KZCreate<Watcher>();
    u16 port = static_cast<u16>(20000 + getpid() % 20000);
    while (!search->IsServing())
        search->StartSearchServer(++port);
    search->SendSearchRequest({}, 0);

    SendDatagram(port, MakeAnswer("lantern.station.example"));
    ASSERT_TRUE(world.UpdateUntil([&] { return watcher->mNumUpdates == 1; }));
    ASSERT_EQ(search->GetResults().size(), 1u);
    const auto& [address, result] = *search->GetResults().begin();
    EXPECT_EQ(address, 0x0100007Fu); // the sender's, since nobody knows his own
    EXPECT_STREQ(result.mName.GetUtf8Ptr(), "lantern");

    SendDatagram(port, MakeAnswer("127.0.0.1"));
    ASSERT_TRUE(world.UpdateUntil([&] { return watcher->mNumUpdates == 2; }));
    ASSERT_EQ(search->GetResults().size(), 1u);
    EXPECT_STREQ(search->GetResults().begin()->second.mName.GetUtf8Ptr(), "127.0.0.1");

    search->StopSearchServer();
    EXPECT_FALSE(search->IsServing());
    gpObjectManager->AddToDeleteList(search);
    gpObjectManager->AddToDeleteList(watcher);
}

} // namespace
