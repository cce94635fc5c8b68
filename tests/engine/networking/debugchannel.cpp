/*
 * Runs the game's debug channel and the tools that connect to it, mostly within one process. A
 * test asks for a key over a local socket, starts a client with that key, and then updates both
 * ends until the awaited commands or packets have arrived. The sockets stay in the fixture because
 * a key is good only while the one who asked for it is still there. The channel, the game manager
 * and the command line options are global, so the fixture or the test puts them back.
 */
#include "engine/core/kzgamemanager.h"
#include "engine/core/devtools/kzdebugchannel.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "tests/engine/networking/networkworld.h"

#include <gmock/gmock.h>

#include <cstring>
#include <future>
#include <map>
#include <thread>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/wait.h>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::EndsWith;
using testing::SizeIs;

namespace {

using Kind = KZDebugChannel::Kind;

// A frame is two parts, each a 32-bit length and its bytes. The name "frame" with 4 bytes of data
// makes 4 + 5 + 4 + 4 = 17 bytes.
std::string MakeFrame(const std::string& name, const std::string& data) {
    std::string bytes;
    for (const std::string& part : {name, data}) {
        const u32 length = static_cast<u32>(part.size());
        bytes.append(reinterpret_cast<const char*>(&length), sizeof length) += part;
    }
    return bytes;
}

// A tool that keeps the packets that it receives.
class Tool : public TestMonitor {
public:
    // The channel number is the kind of the packet. Order is kept within a kind, but not between
    // two kinds.
    bool OnNetEvent(KZNetworkEvent& event) override {
        mPackets[static_cast<Kind>(event.mChannel)].emplace_back(
            reinterpret_cast<const char*>(event.mPacket.GetData()), event.mPacket.GetSize());
        return true;
    }
    // A command is a 16-bit length, the line and then the payload, which has no length of its own
    // and takes up the rest of the packet.
    void Send(const std::string& line, const std::string& payload = "") const {
        const u16 length = static_cast<u16>(line.size());
        SendBytes(std::string(reinterpret_cast<const char*>(&length), sizeof length) + line + payload);
    }
    // Adds no length, which lets a test send packets that are malformed.
    void SendBytes(const std::string& bytes) const {
        mConnection->SendReliable(static_cast<u8>(Kind::Command), bytes.data(),
                                  static_cast<u32>(bytes.size()));
    }

    std::map<Kind, std::vector<std::string>> mPackets;
};

class DebugChannel : public testing::Test {
protected:
    DebugChannel() {
        gpGameManager = new KZGameManager(nullptr);
        gpDebugChannel = new KZDebugChannel;
        Open();
    }
    ~DebugChannel() override {
        // The channel is closed and deleted before the game manager, the reverse of the
        // constructor. The exchange clears each global pointer before the destructor runs.
        gpDebugChannel->Close();
        delete std::exchange(gpDebugChannel, nullptr);
        delete std::exchange(gpGameManager, nullptr);
    }

    // Opens the channel on a port that nobody else has.
    void Open() {
        // Initialize leaves the channel without a host if it cannot have the port, and then the
        // next number is tried. Opening again after Close also moves on to a new number, so mPort
        // has to be read after this call.
        while (!gpDebugChannel->GetHost()) {
            gpCommandLineArgs->SetValue(KZOption::DebugPort, KZFormat("%d", ++mPort));
            gpDebugChannel->Initialize();
        }
    }
    u32 AskForKey() {
        // AskForKey blocks until the channel answers, and the channel answers only while this
        // thread updates it, hence the second thread. The socket is added to the deque here,
        // before that thread starts, and adding others later does not move it.
        std::future<u32> key = std::async(std::launch::async, [this, toGame = &mToGame.emplace_back()] {
            return KZDebugGuard::AskForKey(mPort, 60s, toGame);
        });
        EXPECT_TRUE(UpdateUntil([&] { return key.wait_for(0s) == std::future_status::ready; }));
        return key.get();
    }
    void Connect(Tool* tool) { Connect(tool, AskForKey()); }
    void Connect(Tool* tool, u32 key) {
        mWorld.StartClient(tool, mPort, 4, key);
        // The tool hears of the connection before the channel does.
        ASSERT_TRUE(
            mWorld.UpdateUntil([=] { return tool->mConnection && gpDebugChannel->HasConnections(); }));
    }
    // One frame of the game: network events first, then the channel's own work, and last the end
    // of the frame, inside the scope of its job.
    static void Update() {
        NetworkWorld::Update();
        gpDebugChannel->Update();
        const KZFrameJobScope scope(KZFrameJob::EndFrame);
        gpDebugChannel->EndFrame();
    }
    // Use this one where the channel itself has to make progress, since the function of the same
    // name in NetworkWorld does not update the channel.
    static bool UpdateUntil(const std::function<bool()>& condition) {
        return NetworkWorld::UpdateUntil([&] {
            Update();
            return condition();
        });
    }

    NetworkWorld mWorld;
    // The process id spreads tests that run at the same time over different ports, from 20000 to
    // 39999 before Open counts up.
    u16 mPort = static_cast<u16>(20000 + getpid() % 20000);
    // Clearing this is how a test plays a tool that has ended.
    std::deque<KZLocalSocket> mToGame;
};

TEST_F(DebugChannel, HandsCommandsToHandlersInOrder) {
    const ExpectedAssertions expected;
    std::vector<std::string> heard;
    gpDebugChannel->AddCommandHandler([&](const KZArray<KZString>& words, const void* payload, u32 size) {
        // Refusing the word leaves the command without a handler, which the channel reports in the
        // log.
        if (words[0] == "unknown")
            return false;
        heard.push_back(std::string(words.back().GetView()) + "|" +
                        std::string(static_cast<const char*>(payload), size));
        return true;
    });
    Tool tool;
    Connect(&tool);
    tool.Send("editorcommand  savelevel a.vlw", std::string("\0\1", 2));
    tool.SendBytes("");
    tool.SendBytes("x");
    // On a little-endian machine the first two bytes announce 5 + 256 = 261 characters, far more
    // than follow.
    tool.SendBytes("\5\1longer than it is");
    tool.Send("   ", "no word");
    tool.Send("unknown");
    tool.Send("particlesystem"); // too few words
    tool.Send("last");
    // Just the first and the last command get this far. "particlesystem" is turned down before the
    // handler sees it, or there would be a third entry.
    ASSERT_TRUE(UpdateUntil([&] { return heard.size() == 2; }));
    EXPECT_THAT(heard, ElementsAre(std::string("a.vlw|\0\1", 8), "last|"));
    // Each of the six bad commands in between gives one log line in the order of sending, so index
    // 4 belongs to "unknown".
    ASSERT_TRUE(UpdateUntil([&] { return tool.mPackets[Kind::Log].size() == 6; }));
    EXPECT_THAT(tool.mPackets[Kind::Log][4], testing::HasSubstr("got an unrecognized command: unknown"));
}

TEST_F(DebugChannel, SendsFromAnyThread) {
    constexpr u32 cNumThreads = 4;
    constexpr u32 cNumFrames = 200;
    EXPECT_FALSE(gpDebugChannel->SendCommand(Kind::Command, "nobody is there"));
    Tool tool;
    Connect(&tool);
    // The two lengths and "name" take 4 + 4 + 4 = 12 bytes, so this frame is exactly as large as
    // is allowed. The longer name in the next call exceeds the limit by one byte.
    const std::string data(KZDebugChannel::cMostFrameBytes - 12, 'x');
    EXPECT_TRUE(
        gpDebugChannel->SendCommand(Kind::AssetRequest, "name", data.data(), static_cast<u32>(data.size())));
    EXPECT_FALSE(
        gpDebugChannel->SendCommand(Kind::AssetRequest, "name+", data.data(), static_cast<u32>(data.size())));

    std::vector<std::thread> threads;
    for (u32 i = 0; i < cNumThreads; ++i)
        threads.emplace_back([] {
            for (u32 frame = 0; frame < cNumFrames; ++frame) {
                gpDebugChannel->SendCommand(Kind::Command, "frame", &frame, sizeof frame);
                KZLogPrintf(KZLogCategory::UI, KZLogLevel::Info, "line");
            }
        });
    // This thread keeps updating while the others send. The sizes must be exactly 4 * 200 = 800,
    // so a lost packet shows up as a timeout.
    EXPECT_TRUE(UpdateUntil([&] {
        return tool.mPackets[Kind::Command].size() == cNumThreads * cNumFrames &&
               tool.mPackets[Kind::Log].size() == cNumThreads * cNumFrames;
    }));
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_THAT(tool.mPackets[Kind::AssetRequest], ElementsAre(MakeFrame("name", data)));
    // Whichever thread comes first, its first number is 0, which is four zero bytes.
    EXPECT_EQ(tool.mPackets[Kind::Command][0], MakeFrame("frame", std::string(4, '\0')));
    EXPECT_THAT(tool.mPackets[Kind::Log][0], EndsWith("UI: line"));
}

TEST_F(DebugChannel, GoesOnWithoutASlowToolAndGivesItTheLogLater) {
    Tool tool;
    Connect(&tool);
    // This one connects, and then reads no more packets.
    const std::unique_ptr<KZNetworkHost> slow = KZENet::CreateClientHost(1, 0, 0);
    const std::unique_ptr<KZNetworkAddress> address = slow->CreateAddress();
    address->SetFromOctets(127, 0, 0, 1, mPort);
    slow->Connect(*address, 4, AskForKey());
    // Takes one event from the host. The connection event is used up here as well and counts as no
    // frame.
    const auto hasTakenFrame = [&] { return slow->Service(0).mType == KZNetworkEvent::EventType::Receive; };
    // A frame that arrives proves that the slow tool is connected, so the log lines below are
    // meant for it too.
    ASSERT_TRUE(UpdateUntil([&] {
        gpDebugChannel->SendCommand(Kind::Command, "are you there");
        return hasTakenFrame();
    }));

    constexpr u32 cNumLines = 10000;
    for (u32 i = 0; i < cNumLines; ++i) {
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Info, "line");
        // The channel gets 100 updates during the loop, while nothing services the slow host.
        if (i % 100 == 0)
            Update();
    }
    // The first tool has the whole log before the slow one has read a line of it.
    EXPECT_TRUE(UpdateUntil([&] { return tool.mPackets[Kind::Log].size() == cNumLines; }));
    std::vector<std::string> linesForSlow;
    EXPECT_TRUE(UpdateUntil([&] {
        // Each turn empties the host's queue. Frames from the greeting above may still be in it,
        // and the check of the channel number leaves them out.
        while (true) {
            const KZNetworkEvent event = slow->Service(0);
            if (event.mType != KZNetworkEvent::EventType::Receive)
                return linesForSlow.size() == cNumLines;
            if (event.mChannel == static_cast<u8>(Kind::Log))
                linesForSlow.emplace_back(reinterpret_cast<const char*>(event.mPacket.GetData()),
                                          event.mPacket.GetSize());
        }
    }));
    // Same lines in the same order, with none lost or repeated.
    EXPECT_EQ(linesForSlow, tool.mPackets[Kind::Log]);
}

TEST_F(DebugChannel, GivesKeysOnlyToItsOwnAccountAndToRoot) {
    constexpr uid_t cRoot = 0, cUser = 65533, cOther = 65534;
    // Tries the change of account and the way back, both of which the cases below need.
    if (seteuid(cUser) != 0 || seteuid(cRoot) != 0)
        GTEST_SKIP() << "Only root can act for other accounts.";
    const struct {
        uid_t game, tool;
        bool isTaken;
    } cases[] = {{cUser, cUser, true}, {cUser, cRoot, true}, {cUser, cOther, false}, {cRoot, cOther, false}};
    for (const auto& each : cases) {
        const pid_t tool = fork();
        if (tool == 0) {
            KZLocalSocket toGame;
            // Status 1 means that the child got a key. It leaves with _exit so that it runs
            // neither the fixture's destructor nor the remaining tests.
            _exit(setuid(each.tool) == 0 && KZDebugGuard::AskForKey(mPort, 60s, &toGame) != 0);
        }
        // Changes only the effective account, so the parent can become root again afterwards. It
        // comes after the fork because the child needs root to take on its own account.
        EXPECT_EQ(seteuid(each.game), 0);
        int status = 0;
        // Waiting without blocking lets the channel go on answering the child.
        EXPECT_TRUE(UpdateUntil([&] { return waitpid(tool, &status, WNOHANG) == tool; }));
        EXPECT_EQ(WEXITSTATUS(status), each.isTaken) << each.game << " " << each.tool;
        EXPECT_EQ(seteuid(cRoot), 0);
    }
}

TEST_F(DebugChannel, TakesCommandsOnlyWithTheKeyOfAToolThatStillRuns) {
    std::vector<std::string> heard;
    gpDebugChannel->AddCommandHandler([&](const KZArray<KZString>& words, const void*, u32) {
        heard.emplace_back(words[0].GetView());
        return true;
    });
    // A refused client hears of a disconnect, and the channel does not count it as a connection at
    // any point that is checked.
    const auto expectRefusal = [this](u32 key) {
        Tool stranger;
        mWorld.StartClient(&stranger, mPort, 4, key);
        EXPECT_TRUE(UpdateUntil([&] { return stranger.mNumDisconnects == 1; }));
        EXPECT_FALSE(gpDebugChannel->HasConnections());
    };
    expectRefusal(0);
    Tool tool;
    const u32 key = AskForKey();
    Connect(&tool, key);
    tool.Send("tool");
    EXPECT_TRUE(UpdateUntil([&] { return !heard.empty(); }));

    // Another program could have got the port by now.
    mToGame.clear();
    tool.Send("stranger");
    // Sends the command right away, so that it is already under way when the channel next updates.
    tool.GetHost()->Flush();
    EXPECT_TRUE(UpdateUntil([] { return !gpDebugChannel->HasConnections(); }));
    // The same key was accepted above, while its socket was still open.
    expectRefusal(key);
    EXPECT_THAT(heard, ElementsAre("tool"));

    // At this level the channel accepts a client even with key 0, which was refused at the start
    // of the test.
    gpCommandLineArgs->SetValue(KZOption::Dev, "2");
    Tool other;
    Connect(&other, 0);
    gpCommandLineArgs->SetValue(KZOption::Dev, "0");
}

// A port that is open at one address only is still free at another one.
TEST_F(DebugChannel, IsOpenToThisMachineOnly) {
    const auto isFreeElsewhere = [this] {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(mPort);
        inet_pton(AF_INET, "127.0.0.2", &address.sin_addr);
        const int socketNumber = socket(AF_INET, SOCK_DGRAM, 0);
        const bool ok = bind(socketNumber, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
        close(socketNumber);
        return ok;
    };
    EXPECT_TRUE(isFreeElsewhere());
    for (const auto& [level, isClosed] : {std::pair{"1", true}, {"2", false}}) {
        // Open does nothing while there is a host, so the channel must be closed for the new level
        // to have an effect. Level 1 keeps it local, level 2 opens it to other addresses.
        gpDebugChannel->Close();
        gpCommandLineArgs->SetValue(KZOption::Dev, level);
        Open();
        EXPECT_EQ(isFreeElsewhere(), isClosed) << level;
    }
    gpCommandLineArgs->SetValue(KZOption::Dev, "0");
}

} // namespace
