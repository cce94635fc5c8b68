// Takes any bytes for a packet, behind one that says who sends it: the host of the game, a client, or somebody
// outside all connections. It may do no harm, and a good packet after it must still arrive.

#include "tests/engine/networking/networkworld.h"

#include <cstdlib>

namespace {

// Keeps what it is to send.
class Connection : public KZNetworkConnection {
public:
    void Disconnect(DisconnectMode, u32) override {}
    bool SendReliable(u8, const void* data, u32 size) override {
        mSent.assign(static_cast<const char*>(data), size);
        return true;
    }
    bool SendUnreliable(u8, const void*, u32) override { return true; }
    bool SendReliableString(u8, const KZString&) override { return true; }
    KZString GetName() const override { return "fuzzer"; }
    u32 GetRemoteAddress() const override { return 0; }

    std::string mSent;
};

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
        auto* payload = KZCreate<KZMessageData_NetworkGameSettings>();
        payload->mMessageTarget = cGameWorldHandle;
        payload->mIsReliable = true;
        payload->mConnection = &mConnection;
        NetworkWorld::Send(MessageType::NetGameSettings, payload);
    }

    void Receive(const void* data, size_t size, KZNetworkConnection* connection) {
        KZNetworkEvent event;
        event.mType = KZNetworkEvent::EventType::Receive;
        event.mConnection = connection;
        event.mPacket = KZNetworkPacket(data, static_cast<u32>(size), nullptr, nullptr);
        gpNetworkManager->DispatchReceivedMessage(event);
        gpMessageManager->Update(0.1f);
    }

    NetworkWorld mWorld;
    Connection mConnection;
    Listener mListener;
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static Fuzzer& fuzzer = *new Fuzzer;
    if (size == 0)
        return 0;
    fuzzer.mConnection.mIsToServer = data[0] & 1;
    fuzzer.Receive(data + 1, size - 1, data[0] & 2 ? nullptr : &fuzzer.mConnection);

    const u32 before = fuzzer.mListener.mCount;
    fuzzer.Receive(fuzzer.mConnection.mSent.data(), fuzzer.mConnection.mSent.size(), &fuzzer.mConnection);
    if (fuzzer.mListener.mCount != before + 1)
        std::abort();
    NetworkWorld::Update();
    return 0;
}
