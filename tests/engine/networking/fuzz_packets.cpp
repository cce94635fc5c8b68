// Takes any bytes for a packet to a running session, behind one that says who sends it: the host of the game, a
// client, or somebody outside all connections. It may do no harm. Unless it is the peer's and has ended the
// session, a good packet after it must still arrive.

#include "engine/messages/kzgamepayloads.h"
#include "tests/engine/networking/session.h"

#include <cstdlib>

namespace {

class Listener : public KZMessageTarget {
public:
    void HandleMessage(KZMessage*) override { ++mCount; }

    u32 mCount = 0;
};

struct Fuzzer {
    Fuzzer() {
        std::filesystem::current_path(mWorld.mBefore); // where the fuzzer's files are
        for (const char* listener : {"Screen", "Debugger", "File"})
            gpLog->RemoveListener(listener);
        gpObjectManager->RegisterMessageTarget(&mListener, cGameWorldHandle);
    }

    NetworkWorld mWorld;
    TestSession mSession;
    Listener mListener;
    std::string mGoodPacket = TestSession::MakePacket<MessageType::PlayerState>(
        KZCreate<KZMessageData_PlayerState>(), cGameWorldHandle);
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static Fuzzer& fuzzer = *new Fuzzer;
    if (size == 0)
        return 0;
    TestSession& session = fuzzer.mSession;
    const bool isStranger = data[0] & 2;
    session.Connect(!(data[0] & 1));
    session.FinishHandshake();
    TestSession::Receive({reinterpret_cast<const char*>(data) + 1, size - 1},
                         isStranger ? nullptr : &session.mPeer);
    gpMessageManager->Update(0.1f);
    NetworkWorld::Update();

    const u32 before = fuzzer.mListener.mCount;
    session.Receive(fuzzer.mGoodPacket);
    if (fuzzer.mListener.mCount != before + 1 && (isStranger || KZGetNetworkGame()->GetNumConnections() > 0))
        std::abort();
    return 0;
}
