// What a message to another machine costs, with its payload made, written, sent over the loopback address, read
// and delivered, against the same bytes sent through bare ENet.

#include "bench/ratio.h"
#include "engine/messages/kzgamepayloads.h"
#include "tests/engine/networking/networkworld.h"

#include <enet/enet.h>

namespace {

constexpr u32 cNumMessages = 20000;
constexpr u32 cBatch = 100; // a frame's

// Counts the player states that reach the game world's handle and passes over messages of other
// types, so that nothing else can end Exchange's wait too early.
class Listener : public KZMessageTarget {
public:
    void HandleMessage(KZMessage* message) override {
        mNumMessages += message->mType == MessageType::PlayerState;
    }
    u32 mNumMessages = 0;
};

class Engine {
public:
    Engine() {
        for (const char* listener : {"Screen", "Debugger", "File"})
            gpLog->RemoveListener(listener);
        gpMessageManager->SetPropagator(nullptr); // The network game drops what arrives outside a match.
        gpObjectManager->RegisterMessageTarget(&mListener, cGameWorldHandle);
        NetworkWorld::StartClient(&mClient, NetworkWorld::StartServer(&mServer));
        // Exchange puts the client's connection into every message, so both ends must be connected
        // before the constructor returns.
        NetworkWorld::UpdateUntil([this] { return mClient.mConnection && mServer.mConnection; });
    }
    // The target has to leave the manager while mListener still exists, and a destructor's body
    // runs before the members are destroyed.
    ~Engine() { gpObjectManager->UnregisterMessageTarget(&mListener, false); }

    void Exchange() {
        // The listener's count is never reset, so each turn sets its own goal: the second starts
        // at 20,000 and waits for 40,000.
        const u32 end = mListener.mNumMessages + cNumMessages;
        for (u32 i = 0; i < cNumMessages; i += cBatch) {
            for (u32 j = 0; j < cBatch; ++j) {
                auto* state = KZCreate<KZMessageData_PlayerState>();
                state->mMessageTarget = cGameWorldHandle;
                state->mConnection = mClient.mConnection;
                state->mIsReliable = true;
                state->mPropagated = true;
                NetworkWorld::Send(MessageType::PlayerState, state);
            }
            NetworkWorld::Update();
        }
        while (mListener.mNumMessages < end)
            NetworkWorld::Update();
    }

private:
    NetworkWorld mWorld;
    Listener mListener;
    TestMonitor mServer;
    TestMonitor mClient;
};

class BareENet {
public:
    BareENet() {
        // Port 0 lets the system pick a free port, which is read back from the server below.
        ENetAddress address = {ENET_HOST_ANY, 0};
        mServer = enet_host_create(&address, 1, 0, 0, 0);
        mClient = enet_host_create(nullptr, 1, 0, 0, 0);
        address = mServer->address;
        // ENET_HOST_ANY is an address to listen on and not one to connect to, so the host is
        // replaced and the port kept.
        enet_address_set_host_ip(&address, "127.0.0.1");
        mPeer = enet_host_connect(mClient, &address, 1, 0);
        // enet_host_connect only starts the handshake, which needs both hosts to be serviced, as
        // Update does.
        while (mPeer->state != ENET_PEER_STATE_CONNECTED)
            Update();
    }
    ~BareENet() {
        enet_host_destroy(mClient);
        enet_host_destroy(mServer);
    }

    void Exchange() {
        constexpr char cBytes[68] = {}; // as many as a player's state takes
        const u32 end = mNumPackets + cNumMessages;
        for (u32 i = 0; i < cNumMessages; i += cBatch) {
            // Sending only queues a packet, and the Update below puts the batch on the wire. ENet
            // owns a packet once it is queued.
            for (u32 j = 0; j < cBatch; ++j)
                enet_peer_send(mPeer, 0,
                               enet_packet_create(cBytes, sizeof cBytes, ENET_PACKET_FLAG_RELIABLE));
            Update();
        }
        while (mNumPackets < end)
            Update();
    }

private:
    void Update() {
        ENetEvent event;
        for (ENetHost* host : {mServer, mClient}) {
            while (enet_host_service(host, &event, 0) > 0) {
                // The connection events of both ends pass through here too and must not be
                // counted.
                if (event.type != ENET_EVENT_TYPE_RECEIVE)
                    continue;
                ++mNumPackets;
                enet_packet_destroy(event.packet);
            }
        }
    }

    ENetHost* mServer;
    ENetHost* mClient;
    ENetPeer* mPeer;
    u32 mNumPackets = 0;
};

} // namespace

int main() {
    Engine engine;
    BareENet bare;
    bench::Ratio(
        "message to another machine / packet of bare ENet", 3.0, [&] { bare.Exchange(); },
        [&] { engine.Exchange(); });
}
