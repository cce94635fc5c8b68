#pragma once

// The program's one message bus. To post and read messages, use the typed functions of kzpost.h.
//
// Any thread may post, but a message without delay runs its handlers inside PostMessage, on the posting
// thread. So game objects get their messages from the Update job, and other jobs post with a delay of -1. In a
// parallel-for, messages wait in the slice's outbox until the join. Never post while holding a lock.

#include "engine/allocator/kzcontainers.h"
#include "engine/core/kzmanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kzmessage.h"
#include "engine/messages/kzmessagehub.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcriticalsection.h"

#include <atomic>
#include <functional>

class KZMessageManager : public KZManager {
public:
    KZMessageManager();

    // The new message must be posted. The manager deletes it after delivery.
    KZMessage* CreateMessage();
    // Returns null if the type carries no data.
    KZMessageDataBase* CreateMessageData(MessageType type);

    void PostMessage(KZMessage* message);
    void PostMessageData(RuntimeHandle sender, RuntimeHandle destination, MessageType type,
                         KZMessageDataBase* data = nullptr, f32 delay = 0.0f);
    void PostMessageDataWithFlags(RuntimeHandle sender, RuntimeHandle destination, MessageType type,
                                  f32 delay, u32 flags, KZMessageDataBase* data);

    void Subscribe(RuntimeHandle handle, MessageType type);
    // Returns false only if the type has never had a subscriber.
    bool Unsubscribe(RuntimeHandle handle, MessageType type);
    void UnsubscribeAll(RuntimeHandle handle);

    // Deletes the queued messages of the type from that sender, or from any sender for cNoHandle. Messages
    // that are already due in the current Update are still delivered.
    void CancelMessages(MessageType type, RuntimeHandle sender);
    void ClearGenericMessages(RuntimeHandle sender, const KZString& text);

    // Installed by the network manager while there is a network game. It sends a message to the other players,
    // and marks it as handled if it is not for this machine.
    void SetPropagator(std::function<void(KZMessage*)> propagator) { mPropagator = std::move(propagator); }

    // Returns a name such as "MessageType::TowerSpawn".
    static const char* GetMessageTypeName(MessageType type);

    void HandleMessage(KZMessage* message) override;
    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void Reset() override;
    void Update(f32 deltaTime) override;
    void Shutdown() override;

private:
    void Deliver(KZMessage* message);
    void Propagate(KZMessage* message);
    template <typename Condition>
    void DestroyDelayed(Condition&& isMeant);
    void DestroyQueuedMessages();
    void SetParked(bool parked);

    std::function<void(KZMessage*)> mPropagator;
    KZMessageHub mHubs[cNumMessageTypes];
    std::atomic<i32> mNumUnpostedMessages = 0;
    std::atomic<i32> mNumUnpostedData = 0;

    KZCriticalSection mLock{"KZMessageManager"}; // guards the queues; never held while a handler runs
    KZArray<KZMessage*> mDelayedMessages;
    KZDeque<KZMessage*> mReadyMessages;
    KZArray<KZMessage*> mParkedDelayedMessages; // held back during a pause
    KZArray<KZMessage*> mParkedReadyMessages;

    KZ_CLASS(KZMessageManager, KZManager)
};

extern KZMessageManager* gpMessageManager;

// Logs a line about a message, if logging is enabled for its type and the level.
void LogMessageEvent(MessageType type, KZLogLevel level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
