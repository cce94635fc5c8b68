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
#include "engine/messages/kzmessagehub.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcriticalsection.h"

#include <atomic>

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
    void ReportMismatch(KZMessageDataBase* data, u32 count);
    template <typename Condition>
    void DestroyDelayed(Condition&& isMeant);
    void DestroyQueuedMessages();
    void SetParked(bool parked);

    KZMessageHub mHubs[cNumMessageTypes];
    std::atomic<i32> mNumUnpostedMessages = 0;
    std::atomic<i32> mNumUnpostedData = 0;

    KZCriticalSection mLock{"KZMessageManager"}; // guards the queues; never held while a handler runs
    KZArray<KZMessage*> mDelayedMessages;
    KZDeque<KZMessage*> mReadyMessages;
    KZArray<KZMessage*> mParkedDelayedMessages; // put aside by a pause
    KZArray<KZMessage*> mParkedReadyMessages;

    KZ_CLASS(KZMessageManager, KZManager)
};

extern KZMessageManager* gpMessageManager;

// One line about a message, if the log wants lines of its type at the level.
void LogMessageEvent(MessageType type, KZLogLevel level, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

template <typename First, typename... Rest>
KZMessageDataBase* KZMessageManager::CreateMessageData(MessageType type, First first, Rest... rest) {
    KZMessageDataBase* data = CreateMessageData(type);
    if (auto* typed = KZMessageDataCast<First, Rest...>(data)) {
        typed->SetValues(std::move(first), std::move(rest)...);
        return data;
    }
    ReportMismatch(data, 1 + sizeof...(Rest));
    return nullptr;
}

// A message about something that all players shall see, with a new payload to fill in:
//     KZPropagatedMessage<KZMessageData_MobDied> message(MessageType::MobDied);
//     message->mHandle = GetHandle();
//     message.Post(GetHandle(), cSubscribers);
// Whoever makes one posts it.
template <typename Payload>
class KZPropagatedMessage {
public:
    explicit KZPropagatedMessage(MessageType type) : mType(type), mpPayload(KZCreate<Payload>()) {}
    Payload* operator->() const { return mpPayload; }

    void Post(RuntimeHandle sender, RuntimeHandle destination) {
        gpMessageManager->PostMessageData(sender, destination, mType,
                                          gpMessageManager->CreateMessageData<Payload*>(mType, mpPayload));
    }

private:
    MessageType mType;
    Payload* mpPayload;
};
