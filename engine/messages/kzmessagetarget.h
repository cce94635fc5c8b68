#pragma once

// Any object that can receive messages: those sent to its handle, and broadcasts of the types it subscribed
// to.
//
// The object manager gives the handle and then calls RegisterMessages, the place to subscribe. An override of
// HandleMessage deals with its own types and passes the rest to the inherited one:
//     void PowerCore::HandleMessage(KZMessage* message) {
//         if (message->mType == MessageType::PowerCoreDespawn)
//             Despawn();
//         if (!message->IsHandled())
//             KZGameObject3D::HandleMessage(message);
//     }

#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzserializable.h"
#include "engine/messages/kzmessagetypes.h"
#include "engine/utilities/kzstring.h"

class KZMessage;
class KZNetworkObject;

class KZMessageTarget : public KZSerializable {
public:
    KZMessageTarget() = default;
    ~KZMessageTarget() override;
    KZMessageTarget(const KZMessageTarget&) = delete;
    KZMessageTarget& operator=(const KZMessageTarget&) = delete;

    RuntimeHandle GetHandle() const { return mHandle; }
    const KZString& GetName() const { return mName; }
    void SetName(const KZString& name) { mName = name; }
    // Whether the last EnginePause began a pause.
    bool IsPaused() const { return mPaused; }

    void Subscribe(MessageType type);
    // False when the type never had a subscriber.
    bool Unsubscribe(MessageType type);

    // The object manager's: a new handle hears EnginePause and what RegisterMessages subscribes to.
    void SetHandle(RuntimeHandle handle);
    void ClearHandle() { mHandle = cNoHandle; }

    // Takes a delivered message to HandleMessage, unless somebody has claimed it.
    virtual bool ReceiveMessage(KZMessage* message);
    virtual bool OnMessageDelivered(KZMessage* /*message*/) { return true; }

    // Replicated state. A target that has some returns it, ties it to itself in OnNetworkObjectRegistered,
    // and hears in SetUpOnce which members a snapshot has changed, bit by bit; all bits are set for a full
    // one.
    virtual KZNetworkObject* GetNetworkObject() { return nullptr; }
    virtual void SendToNetworkObject(KZStream* snapshot);
    virtual void SetUpOnce(u32 /*changedMembers*/) {}
    virtual void OnNetworkObjectRegistered() {}

    virtual void RegisterMessages() {}
    virtual void HandleMessage(KZMessage* message);

private:
    RuntimeHandle mHandle = cNoHandle;
    bool mPaused = false;
    KZString mName;

    KZ_CLASS(KZMessageTarget, KZSerializable)
};
