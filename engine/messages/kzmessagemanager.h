#pragma once

// The program's one message bus.
//
// Any thread may post, but a message without delay runs its handlers inside PostMessage, on the posting
// thread. So game objects are told from the Update job; other jobs post with a delay of -1. Never post while
// holding a lock.
//     gpMessageManager->PostMessageData(GetHandle(), cSubscribers, MessageType::MissionWon,
//                                       gpMessageManager->CreateMessageData<KZString>(MessageType::MissionWon,
//                                       id));

#include "engine/allocator/kzcontainers.h"
#include "engine/core/kzmanager.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kzmessage.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcriticalsection.h"

#include <atomic>

class KZMessageHub;

class KZMessageManager : public KZManager {
public:
    KZMessageManager();

    // What is made here must be posted; the manager deletes it after delivery.
    KZMessage* CreateMessage();
    // Null for a type that carries nothing.
    KZMessageDataBase* CreateMessageData(MessageType type);
    // With its first values, which must be exactly those of the type; a payload pointer passes its payload on
    // to the data. Null, after an assertion, when they are not.
    template <typename First, typename... Rest>
    KZMessageDataBase* CreateMessageData(MessageType type, First first, Rest... rest);

    void PostMessage(KZMessage* message);
    void PostMessageData(RuntimeHandle sender, RuntimeHandle destination, MessageType type,
                         KZMessageDataBase* data = nullptr, f32 delay = 0.0f);
    void PostMessageDataWithFlags(RuntimeHandle sender, RuntimeHandle destination, MessageType type,
                                  f32 delay, u32 flags, KZMessageDataBase* data);

    void Subscribe(RuntimeHandle handle, MessageType type);
    // False when the type never had a subscriber.
    bool Unsubscribe(RuntimeHandle handle, MessageType type);
    void UnsubscribeAll(RuntimeHandle handle);

    // Deletes queued messages of the type from that sender, from anybody for cNoHandle. What the running
    // Update has found due still arrives.
    void CancelMessages(MessageType type, RuntimeHandle sender);
    void ClearGenericMessages(RuntimeHandle sender, const KZString& text);

    // "MessageType::TowerSpawn"
    const KZString& GetMessageTypeName(MessageType type) const;

    void HandleMessage(KZMessage* message) override;
    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void Reset() override;
    void Update(f32 deltaTime) override;
    void Shutdown() override;

private:
    using MessageList = KZList<KZMessage*>;

    bool HasValues(const KZMessageDataBase* data, u32 size, u32 count) const;
    void Discard(KZMessageDataBase* data);
    void Deliver(KZMessage* message);
    void DestroyQueuedMessages();
    template <typename Condition>
    void DestroyDelayed(Condition&& isMeant);

    MessageList mDelayedMessages;
    MessageList mReadyMessages;
    MessageList mParkedDelayedMessages; // put aside by a pause
    MessageList mParkedReadyMessages;
    KZMap<MessageType, KZMessageHub*> mHubs;
    mutable KZCriticalSection mLock{"KZMessageManager"}; // never held while a handler runs
    std::atomic<i32> mNumUnpostedMessages = 0;
    std::atomic<i32> mNumUnpostedData = 0;

    KZ_CLASS(KZMessageManager, KZManager)
};

extern KZMessageManager* gpMessageManager;

// One line about a message, if the log wants lines of its type at the level.
void LogMessageEvent(MessageType type, KZLogLevel level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
