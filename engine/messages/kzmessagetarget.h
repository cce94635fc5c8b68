#pragma once

// Base class for objects that receive messages. An object gets the messages sent to its handle and the
// broadcasts of the types that it subscribes to.
//
// The object manager assigns the handle and then calls RegisterMessages, which is the place to subscribe. An
// override of HandleMessage handles its own types and passes the rest to the base class:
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
    // Returns true if the last EnginePause message began a pause.
    bool IsPaused() const { return mPaused; }

    // A class whose objects come and go in their thousands can return false, which makes them much cheaper to
    // create and delete. They then subscribe to nothing, are never paused, and get no call to RegisterMessages.
    virtual bool HearsBroadcasts() const { return true; }
    void Subscribe(MessageType type);
    // Returns false only if the type has never had a subscriber.
    bool Unsubscribe(MessageType type);

    // The object manager calls these. SetHandle subscribes to EnginePause and calls RegisterMessages.
    void SetHandle(RuntimeHandle handle);
    void ClearHandle() { mHandle = cNoHandle; }

    // Passes a delivered message to HandleMessage, unless it has already been handled.
    virtual bool ReceiveMessage(KZMessage* message);
    virtual bool OnMessageDelivered(KZMessage* /*message*/) { return true; }

    // A target with replicated state returns it from GetNetworkObject and binds to it in
    // OnNetworkObjectRegistered. SetUpOnce receives one bit for each member that a snapshot has changed, or
    // all bits for a full snapshot.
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
