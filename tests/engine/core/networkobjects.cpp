/*
 * Plays both sides of the exchange of network objects within one process. Wire serializes the
 * messages meant for other machines and keeps their bytes, and the first test reads them back and
 * gives them to the same object manager as if they came from outside. The second test fills
 * payloads by hand with types, handles and snapshots that must be refused, and looks for the
 * report that each of them causes.
 */
#include "engine/core/kzgameobject3d.h"
#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"
#include "engine/messages/kznetworkgamepayloads.h"
#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kznetworkhost.h"
#include "engine/networking/kznetworkmanager.h"
#include "engine/networking/kznetworkobject.h"
#include "tests/engine/world.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <functional>
#include <memory>
#include <vector>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct CoreState : KZNetworkObject {
    u32 mValue = 0;
    KZString mHousing;

    KZ_CLASS(PowerCore::PowerCoreNetworkObject, KZNetworkObject)
    KZ_MEMBERS(CoreState, KZNetworkObject, 0, 0x4C6DB3B3, mValue, mHousing)
};

class PowerCore : public KZGameObject3D {
public:
    KZNetworkObject* GetNetworkObject() override { return &mState; }
    void OnNetworkObjectRegistered() override { mState.SetOwner(this); }
    // Bit 0 stands for mValue, the first name in KZ_MEMBERS. A full state arrives with all bits
    // set.
    void SetUpOnce(u32 changedMembers) override { mChanges.push_back(changedMembers); }

    CoreState mState;
    std::vector<u32> mChanges;

    KZ_CLASS(PowerCore, KZGameObject3D)
};

struct Packet {
    MessageType mType;
    std::string mBytes;
};

// Keeps the messages for other machines, which the test then receives as if another machine had sent them.
class Wire : public KZNetworkGame {
public:
    void Propagate(KZMessage* message) override {
        KZStream stream;
        KZSerializeContext context;
        stream.AllocateBuffer(10240);
        EXPECT_TRUE(message->mData->Serialize(&context, &stream, true));
        mPackets.push_back(
            {message->mType, std::string(reinterpret_cast<char*>(stream.GetBuffer()), stream.GetPosition())});
        message->SetHandled();
    }

    std::vector<Packet> mPackets;
};

class Manager : public KZNetworkManager {
public:
    explicit Manager(KZNetworkGame* game) { SetNetworkGame(game); }
    ~Manager() override { SetNetworkGame(nullptr); }
};

// Gives ResyncNetworkObjects a connection but delivers nothing. The messages meant for it end up
// in Wire as well.
class Peer : public KZNetworkConnection {
public:
    void Disconnect(DisconnectMode, u32) override {}
    bool SendReliable(u8, const void*, u32) override { return false; }
    bool SendUnreliable(u8, const void*, u32) override { return false; }
    bool SendReliableString(u8, const KZString&) override { return false; }
    KZString GetName() const override { return "peer"; }
    u32 GetRemoteAddress() const override { return 0; }
};

class NetworkObjects : public World {
protected:
    NetworkObjects() {
        KZClassTypes::InstallFactories<PowerCore>();
        gpNetworkManager = &mManager;
    }
    ~NetworkObjects() override { gpNetworkManager = nullptr; }

    // Refused messages must be marked as handled too, since the forged ones come through here.
    static void Receive(MessageType type, KZMessageDataBase* data) {
        KZMessage message;
        message.mType = type;
        message.mData = data;
        gpObjectManager->ReceiveMessage(&message);
        EXPECT_TRUE(message.IsHandled());
    }
    static void Receive(const Packet& packet) {
        const std::unique_ptr<KZMessageDataBase> data(KZNewMessageData(packet.mType));
        KZStream stream;
        KZSerializeContext context;
        stream.AttachBuffer(packet.mBytes.data(), packet.mBytes.size());
        EXPECT_TRUE(data->Serialize(&context, &stream, false));
        Receive(packet.mType, data.get());
    }
    // Lets the caller fill a payload and returns the text of the reports that receiving it causes.
    // Payload and type are given separately and must belong together.
    template <typename Payload>
    static std::string ReceiveForged(MessageType type, std::function<void(Payload&)> fill) {
        const std::unique_ptr<KZMessageDataBase> data(KZNewMessageData(type));
        auto* payload = KZCreate<Payload>();
        fill(*payload);
        KZMessageDataCast<Payload*>(data.get())->SetValues(payload);
        return ReportsOf([&] { Receive(type, data.get()); });
    }
    static PowerCore* Find(RuntimeHandle handle) {
        return static_cast<PowerCore*>(gpObjectManager->GetObjectByHandle(handle));
    }

    // Declared before mManager, which takes its address and lets go of it in its own destructor,
    // while mWire still exists.
    Wire mWire;
    Manager mManager{&mWire};
};

TEST_F(NetworkObjects, AppearChangeAndGoOnOtherMachines) {
    // The authority's side.
    auto* core = KZCreate<PowerCore>();
    const RuntimeHandle handle = core->GetHandle();
    EXPECT_EQ(handle, cFirstNetworkHandle);
    core->mState.Set(core->mState.mValue, 5);
    gpObjectManager->SendDirtyNetworkObjects();
    gpObjectManager->SendDirtyNetworkObjects(); // nothing new
    // No SendDirtyNetworkObjects follows, so this text goes out only with the full state for the
    // peer.
    core->mState.Set(core->mState.mHousing, "harbour");
    Peer peer;
    gpObjectManager->ResyncNetworkObjects(&peer);
    // Takes the packets and empties the list, so that the deletion stands alone in it below. The
    // four are a creation, the update of mValue, and then a creation and the full state for the
    // peer.
    const std::vector<Packet> sent = std::exchange(mWire.mPackets, {});
    ASSERT_EQ(sent.size(), 4u);
    // Both sides share one object manager, so the authority's object must be gone before its
    // packets are received. The map stays locked until the frame ends.
    gpObjectManager->DeleteAllNetworkObjects();
    EXPECT_TRUE(gpObjectManager->IsNetworkObjectMapLocked());
    EndFrame();
    EXPECT_FALSE(gpObjectManager->IsNetworkObjectMapLocked());
    ASSERT_EQ(mWire.mPackets.size(), 1u);
    const Packet deletion = mWire.mPackets[0];

    // Another machine's side.
    Receive(sent[0]);
    PowerCore* copy = Find(handle);
    ASSERT_NE(copy, nullptr);
    Receive(sent[1]);
    EXPECT_EQ(copy->mState.mValue, 5u);
    // The second creation meets an object that exists already. It is reported, and the object
    // stays.
    EXPECT_THAT(ReportsOf([&] { Receive(sent[2]); }), HasSubstr("NetworkHandle collision"));
    Receive(sent[3]);
    EXPECT_EQ(copy->mState.mHousing, KZString("harbour"));
    EXPECT_THAT(copy->mChanges, ElementsAre(1u, 0xFFFFFFFFu));
    // New handles on this machine differ from those that the authority has given.
    EXPECT_EQ(KZCreate<PowerCore>()->GetHandle(), handle + 1);
    EXPECT_EQ(gpObjectManager->GetNumNetworkObjects(), 2u);

    // The authority may give the handle to a new object at once.
    const KZSafePtr<PowerCore> old = copy;
    // The deletion frees the handle at once, but the old object lasts until EndFrame. Removing it
    // there must not take the handle from the new one.
    for (const Packet& packet : {deletion, sent[0], sent[3]})
        Receive(packet);
    EndFrame();
    EXPECT_FALSE(old);
    ASSERT_NE(Find(handle), nullptr);
    EXPECT_EQ(Find(handle)->mState.mHousing, KZString("harbour"));
    Receive(deletion);
    EndFrame();
    EXPECT_EQ(Find(handle), nullptr);
}

TEST_F(NetworkObjects, AreAllThatAPeerCanTouch) {
    using Spawn = KZMessageData_NetworkObjectSpawn;
    using Update = KZMessageData_NetworkObjectUpdate;
    const u32 numObjects = gpObjectManager->GetNumNetworkObjects();
    EXPECT_THAT(ReceiveForged<Spawn>(MessageType::NetworkObjectCreate,
                                     [](Spawn& payload) {
                                         payload.mHandle = cFirstNetworkHandle;
                                         // The number belongs to a real class, but not to one that
                                         // a peer can have created.
                                         payload.mObjectType = static_cast<i32>(KZObjectManager::cTypeHash);
                                     }),
                HasSubstr("Unknown class type"));
    // Here the type is right and the handle is wrong, so the report must come from the check of
    // the handle.
    for (const RuntimeHandle handle : {cGameWorldHandle, ~0u}) {
        EXPECT_THAT(ReceiveForged<Spawn>(MessageType::NetworkObjectCreate,
                                         [=](Spawn& payload) {
                                             payload.mHandle = handle;
                                             payload.mObjectType = static_cast<i32>(PowerCore::cTypeHash);
                                         }),
                    HasSubstr("Invalid network handle"));
    }
    EXPECT_THAT(ReceiveForged<Spawn>(MessageType::NetworkObjectDelete,
                                     [](Spawn& payload) { payload.mHandle = cMessageManagerHandle; }),
                HasSubstr("Object not found"));
    EXPECT_THAT(ReceiveForged<Update>(MessageType::NetworkObjectUpdate,
                                      [](Update& payload) { payload.mStreamedSnapshots.resize(2); }),
                HasSubstr("Invalid target"));
    // The handle is right, but the list of snapshots is empty, where exactly one is expected.
    EXPECT_THAT(
        ReceiveForged<Update>(MessageType::NetworkObjectInitialize,
                              [](Update& payload) { payload.mHandle = KZCreate<PowerCore>()->GetHandle(); }),
        HasSubstr("There should be only one updateable"));
    EndFrame();
    // The one more is the PowerCore made for the last message. None of the forged creations has
    // left an object.
    EXPECT_EQ(gpObjectManager->GetNumNetworkObjects(), numObjects + 1);
    EXPECT_EQ(gpObjectManager->GetObjectByHandle(cMessageManagerHandle), gpMessageManager);
}

} // namespace
