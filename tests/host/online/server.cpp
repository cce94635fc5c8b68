#include "host/online/server.h"

#include "host/online/discovery.h"
#include "host/online/serverlink.h"
#include "tests/host/online/testserver.h"
#include "tests/ownnetwork.h"
#include "tests/waituntil.h"

#include <gmock/gmock.h>

#include <arpa/inet.h>

using namespace host::online;

namespace {

const auto cAnyKey = [](const PublicKey&) { return true; };

void Print(const std::string& problem) {
    puts(problem.c_str());
}

// Connections that come from any address of the loopback network.
class Strangers {
public:
    Strangers(const char* address, size_t count, u16 port, u32 kind) {
        ENetAddress from = {}, to = {htonl(INADDR_LOOPBACK), port};
        enet_address_set_host_ip(&from, address);
        mHost = CreateHost(&from, count);
        for (size_t i = 0; i < count; ++i)
            enet_host_connect(mHost.get(), &to, cNumChannels, kind);
        FlushHost(mHost.get());
    }
    size_t CountConnected() {
        ENetEvent event;
        while (ServiceHost(mHost.get(), &event) > 0) {
            mNumConnected += event.type == ENET_EVENT_TYPE_CONNECT;
            mNumEnded += event.type == ENET_EVENT_TYPE_DISCONNECT;
            if (event.type == ENET_EVENT_TYPE_RECEIVE)
                enet_packet_destroy(event.packet);
        }
        return mNumConnected;
    }
    size_t GetNumEnded() const { return mNumEnded; }

private:
    HostPointer mHost;
    size_t mNumConnected = 0, mNumEnded = 0;
};

TEST(Server, AnswersLobbiesWhileTheDatabaseIsBusy) {
    const TemporaryFolder folder;
    const TestServer server(folder / "");
    const Identity identity;
    ServerLink link(&identity, server.GetAddress(), "Keeper", cAnyKey);
    ASSERT_TRUE(WaitUntil([&] { return link.Update(), link.IsConnected(); }));

    const HostPointer host = CreateHost(nullptr, 1);
    const ENetAddress address = {htonl(INADDR_LOOPBACK), server.GetPort()};
    LobbyChannel channel(enet_host_connect(host.get(), &address, cNumChannels, cLobbyConnection), &identity,
                         Session::Role::Client);
    std::optional<Response> stored;
    bool isEntered = false;
    const auto database = Database::Open(folder / "server.db", Print);
    database->Write([&] { // Nobody else can write meanwhile.
        link.Send(UploadScore{"board", 1, true, ""},
                  [&](std::optional<Response> response) { stored = response; });
        return WaitUntil([&] {
            link.Update();
            ENetEvent event;
            if (ServiceHost(host.get(), &event) <= 0)
                return false;
            if (event.type == ENET_EVENT_TYPE_CONNECT)
                channel.Greet();
            else if (const auto message = channel.Receive(event))
                isEntered = message->kind == LobbyMessage::Kind::Entered;
            else if (channel.HasKeys())
                for (const auto kind : {LobbyMessage::Kind::Hello, LobbyMessage::Kind::Create})
                    channel.Send({.kind = kind});
            return isEntered;
        });
    });
    EXPECT_TRUE(isEntered);
    EXPECT_FALSE(stored);
    EXPECT_TRUE(WaitUntil([&] { return link.Update(), stored.has_value(); }));
    EXPECT_TRUE(stored->IsOk());
}

TEST(Server, AnswersOnlySoManyQuestionsOfOneAddress) {
    const TemporaryFolder folder;
    const TestServer server(folder / "");
    constexpr int cNumQuestions = 50;
    // Each player asks who is present, and then tries to enter a lobby that does not exist.
    const auto countAnswers = [&](const char* address, size_t numPlayers) {
        const std::vector<Identity> identities(numPlayers);
        ENetAddress from = {}, to = {htonl(INADDR_LOOPBACK), server.GetPort()};
        enet_address_set_host_ip(&from, address);
        const HostPointer host = CreateHost(&from, numPlayers);
        std::map<ENetPeer*, LobbyChannel> channels;
        for (const Identity& identity : identities) {
            ENetPeer* peer = enet_host_connect(host.get(), &to, cNumChannels, cLobbyConnection);
            channels.try_emplace(peer, peer, &identity, Session::Role::Client);
        }
        size_t numAnswers = 0, numDone = 0;
        EXPECT_TRUE(WaitUntil([&] {
            ENetEvent event;
            while (ServiceHost(host.get(), &event) > 0) {
                LobbyChannel& channel = channels.at(event.peer);
                if (event.type == ENET_EVENT_TYPE_CONNECT) {
                    channel.Greet();
                } else if (const auto message = channel.Receive(event)) {
                    numAnswers += message->kind == LobbyMessage::Kind::Present;
                    numDone += message->kind == LobbyMessage::Kind::Entered;
                } else {
                    channel.Send({.kind = LobbyMessage::Kind::Hello});
                    for (int i = 0; i < cNumQuestions; ++i)
                        channel.Send({.kind = LobbyMessage::Kind::Present});
                    channel.Send({.kind = LobbyMessage::Kind::Join});
                }
            }
            return numDone == numPlayers;
        }));
        return numAnswers;
    };
    EXPECT_LT(countAnswers("127.0.0.2", 60), 60u * cNumQuestions);
    EXPECT_EQ(countAnswers("127.0.0.3", 1), 1u * cNumQuestions);
}

TEST(Server, SoonHasEverythingInTheFileThatIsBackedUp) {
    const TemporaryFolder folder;
    const TestServer server(folder / "");
    const Identity identity;
    ServerLink link(&identity, server.GetAddress(), "Keeper", cAnyKey);
    ASSERT_TRUE(WaitUntil([&] { return link.Update(), link.IsConnected(); }));
    bool isStored = false;
    link.Send(UploadScore{"board", 1, true, ""},
              [&](std::optional<Response> response) { isStored = response && response->IsOk(); });
    ASSERT_TRUE(WaitUntil([&] { return link.Update(), isStored; }));

    // A log that is left over after a crash would damage an older file that is restored beside it.
    EXPECT_TRUE(WaitUntil([&] { return std::filesystem::file_size(folder / "server.db-wal") == 0; }));
    std::filesystem::copy_file(folder / "server.db", folder / "copy.db");
    const auto copy = Database::Open(folder / "copy.db", Print);
    EXPECT_EQ(Store(copy.get(), "").Answer(0, ReadRanks{"board", 1, 1}).entries.size(), 1u);
}

TEST(Server, GivesSilentPlacesToThosePlayersWhoCome) {
    const TemporaryFolder folder;
    const TestServer server({.folder = folder / "", .maxConnections = 64, .maxConnectionsPerAddress = 32});
    Strangers strangers[] = {{"127.0.0.2", 32, server.GetPort(), 0},
                             {"127.0.0.3", 32, server.GetPort(), cLobbyConnection}};
    ASSERT_TRUE(
        WaitUntil([&] { return strangers[0].CountConnected() + strangers[1].CountConnected() >= 60; }));
    const Identity identity;
    ServerLink link(&identity, server.GetAddress(), "Keeper", cAnyKey);
    EXPECT_TRUE(WaitUntil([&] {
        for (Strangers& each : strangers)
            each.CountConnected();
        return link.Update(), link.IsConnected();
    }));
}

TEST(Server, OnlyFinishedConnectionsUseUpThoseOfAnAddress) {
    const TemporaryFolder folder;
    const TestServer server({.folder = folder / "", .maxConnectionsPerAddress = 2});
    // These never read the server's answers.
    const Strangers unfinished("127.0.0.1", 1000, server.GetPort(), 0);
    Strangers players("127.0.0.1", 3, server.GetPort(), 0);
    EXPECT_TRUE(WaitUntil([&] { return players.CountConnected() == 3 && players.GetNumEnded() == 1; }));
}

TEST(Server, RefusesWhatHasNoRoomAndKeepsTheRest) {
    const TemporaryFolder folder;
    const std::string bytes(1 << 20, 'x');
    UserId lastUser = 0;
    for (const bool isStartedAgain : {false, true}) {
        const auto database = Database::Open(folder / "server.db", Print);
        Store store(database.get(), folder / "");
        StorageLimits limits(database.get(), &store, folder / "",
                             {.maxBytes = 9 << 20, .maxBytesPerAddress = 7 << 19});
        // New identities do not help, and neither does another address to which the data could move.
        const auto fill = [&](u32 address) {
            Response response;
            while ((response = limits.Answer(address, lastUser + 1, ShareFile{"save", bytes})).IsOk())
                ++lastUser;
            EXPECT_EQ(std::pair(response.status, response.handle), std::pair(Status::Refused, cNoRoom));
            return lastUser;
        };
        EXPECT_EQ(fill(1), isStartedAgain ? 8u : 3u);
        EXPECT_EQ(fill(2), isStartedAgain ? 8u : 6u);
        for (UserId user = 1; user <= 3; ++user)
            EXPECT_TRUE(limits.Answer(2, user, SetUserName{"Mover"}).IsOk());
        EXPECT_EQ(fill(1), isStartedAgain ? 8u : 6u);
        EXPECT_EQ(fill(3), 8u) << "The server is full.";
        for (UserId user = 1; user <= lastUser; ++user)
            EXPECT_TRUE(store.Answer(user, ReadSharedFile{GetFileHandle(user, "save", bytes)}).IsOk());
    }
}

TEST(Server, ReportsMistakesInTheItemList) {
    const struct {
        const char* list;
        const char* report;
    } cases[] = {
        {R"({"items": [{"defindex": 7, "itemid": "1"}]})", ""},
        {"{\"items\": [\n{\"defindex\": 7 \"itemid\": \"1\"}]}", "/items.json cannot be used, .* Line 2"},
        {R"({"item": []})", "no array \"items\""},
        {R"([7])", "no array \"items\""},
        {R"({"items": [7]})", "not in braces"},
        {R"({"items": [{"defindex": "seven"}]})", "not convertible to Int. An item is"},
        {nullptr, "Is a directory"},
    };
    for (const auto& [list, report] : cases) {
        const TemporaryFolder folder;
        if (list)
            WriteFile(folder / "items.json", list);
        else
            std::filesystem::create_directory(folder / "items.json");
        std::string reports;
        // The server ends at once, and has read the list by then.
        EXPECT_TRUE(Server::Start({.folder = folder / "", .address = "127.0.0.1", .port = 0},
                                  [&](const std::string& problem) { reports += problem; }));
        EXPECT_THAT(reports, testing::ContainsRegex(report));
        EXPECT_EQ(reports.empty(), std::string(report).empty());
    }
}

TEST(Server, SaysWhyItCannotStart) {
    const TemporaryFolder folder;
    const auto start = [&](const std::string& address = "127.0.0.1", u16 port = 0) {
        std::string reports;
        const auto server = Server::Start({.folder = folder / "", .address = address, .port = port},
                                          [&](const std::string& problem) { reports += problem; });
        EXPECT_EQ(server == nullptr, !reports.empty());
        return reports;
    };
    EXPECT_EQ(start(), "");
    EXPECT_EQ(start("localhost"), "\"localhost\" is not an IPv4 address.");
    {
        const TemporaryFolder other;
        const TestServer server(other / "");
        EXPECT_THAT(start("127.0.0.1", server.GetPort()), testing::HasSubstr("Address already in use"));
    }
    {
        const TestServer server(folder / "");
        EXPECT_THAT(start(), testing::HasSubstr("Another server is running"));
    }
    std::filesystem::create_directory(folder / "publishers.txt");
    EXPECT_THAT(start(), testing::HasSubstr("publishers.txt cannot be read: Is a directory"));
    std::filesystem::remove(folder / "publishers.txt");

    // An older file beside the log of a newer one, as after a crash and a careless restoration.
    std::filesystem::copy_file(folder / "server.db", folder / "older.db");
    {
        const auto database = Database::Open(folder / "server.db", Print);
        Store store(database.get(), "");
        for (UserId user = 0; user < 400; ++user) {
            if (user == 300)
                database->EmptyLog();
            store.Answer(user, UploadScore{"board", 1, true, std::string(200, 'x')});
        }
        std::filesystem::copy_file(folder / "server.db-wal", folder / "newer.log");
    }
    std::filesystem::rename(folder / "older.db", folder / "server.db");
    std::filesystem::rename(folder / "newer.log", folder / "server.db-wal");
    EXPECT_THAT(start(), testing::HasSubstr("server.db is damaged"));
    std::filesystem::remove(folder / "server.db-wal");
    EXPECT_EQ(start(), "") << "The file itself was intact.";
}

TEST(Server, ReportsEachProblemOnceWithACount) {
    std::vector<std::string> lines;
    {
        ReportCounter counter([&](const std::string& line) { lines.push_back(line); });
        for (int i = 0; i < 3; ++i)
            counter.Report("The disk is full.");
        for (int i = 0; i < 1000; ++i)
            counter.Report("Stranger " + std::to_string(i));
    }
    EXPECT_EQ(lines.at(0), "The disk is full.");
    EXPECT_EQ(std::ranges::count(lines, "The disk is full. (2 more times)"), 1);
    EXPECT_LT(lines.size(), 60u);
}

TEST(Discovery, HearsTheOthersThroughJunk) {
    SKIP_WITHOUT_OWN_NETWORK();
    const Discovery discovery;
    const int stranger = socket(AF_INET, SOCK_DGRAM, 0);
    const sockaddr_in address = {AF_INET, htons(27410), {htonl(INADDR_LOOPBACK)}, {}};
    for (const std::string_view junk : {"junk", "", "KZL1", "KZL1 and more"})
        sendto(stranger, junk.data(), junk.size(), 0, reinterpret_cast<const sockaddr*>(&address),
               sizeof address);
    close(stranger);
    discovery.Broadcast({LobbyMessage::Kind::Search, 7});
    u32 sender = 0;
    EXPECT_EQ(discovery.Receive(&sender).value_or(LobbyMessage()).id, 7u);
}

} // namespace
