#include "engine/messages/kzmessagemanager.h"

#include "engine/messages/kznetworkpayload.h"
#include "engine/messages/kzpost.h"
#include "engine/threads/kzframeclock.h"
#include "engine/threads/kzparallelfor.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>

KZMessageManager* gpMessageManager = nullptr;

namespace {

constexpr const char* cTypeNames[] = {
#define KZ_MESSAGE(name, ...) "MessageType::" #name,
#include "engine/messages/kzmessagetypes.inc"
};
static_assert(std::size(cTypeNames) == cNumMessageTypes, "A message type stands behind InvalidType.");

// Counts the delay down by one Update. Returns true when the message is due.
bool Age(f64* delay, f32 deltaTime) {
    if (*delay == -1.0)
        return true;
    if (*delay <= 0.0) {
        *delay += 1.0;
        if (*delay >= 0.0)
            *delay = -1.0;
        return false;
    }
    *delay -= deltaTime;
    return *delay < 0.0;
}

template <typename From, typename To>
void MoveAll(From& from, To& to) {
    to.insert(to.end(), from.begin(), from.end());
    from.clear();
}

void ReportForeign(const KZMessage* message, const char* what) {
    KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning, "A message was delivered ( from %#x to %#x ) %s",
                message->mSender, message->mDestination, what);
}

void LogDelivery(const KZMessage* message) {
    if (!gpLog || !gpLog->ShouldLogMessage(message->mType, KZLogLevel::Verbose))
        return;
    const char* name = "Subscribers";
    if (message->mDestination != cSubscribers) {
        const KZMessageTarget* target = gpObjectManager->GetObjectByHandle(message->mDestination);
        name = target ? target->GetClassType()->mName : "invalid destination";
    }
    LogMessageEvent(message->mType, KZLogLevel::Verbose, "Delivering message to destination: %d(%s)",
                    message->mDestination, name);
}

} // namespace

KZMessageManager::KZMessageManager() {
    SetName("KZMessageManager");
}

KZMessage* KZMessageManager::CreateMessage() {
    KZMessage* message = new KZMessage;
    message->mIsUnposted = true;
    mNumUnpostedMessages.fetch_add(1, std::memory_order_relaxed);
    return message;
}

KZMessageDataBase* KZMessageManager::CreateMessageData(MessageType type) {
    KZMessageDataBase* data = KZNewMessageData(type);
    if (data) {
        data->mIsUnposted = true;
        mNumUnpostedData.fetch_add(1, std::memory_order_relaxed);
    }
    return data;
}

void KZMessageManager::PostMessageData(RuntimeHandle sender, RuntimeHandle destination, MessageType type,
                                       KZMessageDataBase* data, f32 delay) {
    PostMessageDataWithFlags(sender, destination, type, delay, 0, data);
}

void KZMessageManager::PostMessageDataWithFlags(RuntimeHandle sender, RuntimeHandle destination,
                                                MessageType type, f32 delay, u32 flags,
                                                KZMessageDataBase* data) {
    KZMessage* message = CreateMessage();
    message->mSender = sender;
    message->mDestination = destination;
    message->mFlags = flags | cMessageFlag_ManagerOwned | cMessageFlag_OwnsData;
    message->mType = type;
    message->mDelay = delay;
    message->mData = data;
    PostMessage(message);
}

void KZMessageManager::PostMessage(KZMessage* message) {
    if (KZIsInParallelSlice()) {
        KZRunAfterJoin([this, message] { PostMessage(message); });
        return;
    }
    if (message->mFlags & cMessageFlag_ManagerOwned) {
        if (message->mIsUnposted)
            mNumUnpostedMessages.fetch_sub(1, std::memory_order_relaxed);
        else
            ReportForeign(
                message,
                "that was not allocated in the memory manager.  To ensure proper memory management for "
                "message data make sure you do not allocate messages but allow the MessageManager to "
                "allocate them.");
        message->mIsUnposted = false;
    }
    if ((message->mFlags & cMessageFlag_OwnsData) && message->mData) {
        if (message->mData->mIsUnposted)
            mNumUnpostedData.fetch_sub(1, std::memory_order_relaxed);
        else
            ReportForeign(message,
                          "with data that was not allocated in the memory manager.  To ensure proper memory "
                          "management for message data make sure message data is allocated via "
                          "gpMessageManager->CreateMessageData().");
        message->mData->mIsUnposted = false;
    }
    if (message->mDelay == 0.0) {
        LogDelivery(message);
        Deliver(message);
        return;
    }
    if (message->mDelay < 0.0)
        message->mDelay = std::floor(message->mDelay);
    KZScopedLock lock(mLock);
    mDelayedMessages.push_back(message);
}

void KZMessageManager::Deliver(KZMessage* message) {
    if (message->mData && message->mData->ShouldSendOverNetwork())
        Propagate(message);

    if (message->IsHandled()) {
        // The message is not for this machine.
    } else if (message->mDestination == cSubscribers) {
        mHubs[static_cast<u32>(message->mType)].Deliver(message);
    } else if (KZMessageTarget* target = gpObjectManager->GetObjectByHandle(message->mDestination)) {
        KZCheckPointerValue(target);
        target->ReceiveMessage(message);
        target->OnMessageDelivered(message);
    } else {
        LogMessageEvent(message->mType, KZLogLevel::Warning, "Invalid message destination: %d",
                        message->mDestination);
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Warning,
                    "Tried to send a message to an object that no longer exists!");
    }
    if (message->mFlags & cMessageFlag_ManagerOwned)
        delete message;
}

// Marks the message as handled if it is not for this machine.
void KZMessageManager::Propagate(KZMessage* message) {
    if (!mPropagator) {
        if (!(message->mData->mDeliveryFlags & cNetMessageFlagMask_DeliverOnServer))
            message->SetHandled();
        return;
    }
    auto* payload = static_cast<KZMessageData_PropagatedMessage*>(message->mData->GetNetworkData());
    if (payload && !payload->mPropagated)
        mPropagator(message);
}

void KZMessageManager::Subscribe(RuntimeHandle handle, MessageType type) {
    mHubs[static_cast<u32>(type)].Add(handle);
}

bool KZMessageManager::Unsubscribe(RuntimeHandle handle, MessageType type) {
    return mHubs[static_cast<u32>(type)].Remove(handle);
}

void KZMessageManager::UnsubscribeAll(RuntimeHandle handle) {
    if (IsShutDown())
        return;
    for (KZMessageHub& hub : mHubs)
        hub.Remove(handle);
}

template <typename Condition>
void KZMessageManager::DestroyDelayed(Condition&& isMeant) {
    KZArray<KZMessage*> meant;
    {
        KZScopedLock lock(mLock);
        for (KZArray<KZMessage*>* queue : {&mDelayedMessages, &mParkedDelayedMessages}) {
            const auto end = std::stable_partition(
                queue->begin(), queue->end(), [&](const KZMessage* message) { return !isMeant(message); });
            meant.insert(meant.end(), end, queue->end());
            queue->erase(end, queue->end());
        }
    }
    for (KZMessage* message : meant)
        delete message;
}

void KZMessageManager::CancelMessages(MessageType type, RuntimeHandle sender) {
    DestroyDelayed([=](const KZMessage* message) {
        return message->mType == type && (sender == cNoHandle || message->mSender == sender);
    });
}

void KZMessageManager::ClearGenericMessages(RuntimeHandle sender, const KZString& text) {
    DestroyDelayed([&](const KZMessage* message) {
        if (message->mType != MessageType::GenericMessage || message->mSender != sender)
            return false;
        const auto* data = KZRead<MessageType::GenericMessage>(message);
        return data && std::get<1>(*data) == text;
    });
}

const char* KZMessageManager::GetMessageTypeName(MessageType type) {
    const u32 index = static_cast<u32>(type);
    return index < cNumMessageTypes ? cTypeNames[index] : "Unknown Message Type";
}

void KZMessageManager::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::EnginePause) {
        if (const auto* data = KZRead<MessageType::EnginePause>(message))
            SetParked(std::get<0>(*data));
    } else if (message->mType == MessageType::ClearGenericMessage) {
        if (const auto* data = KZRead<MessageType::ClearGenericMessage>(message))
            ClearGenericMessages(message->mSender, *data);
        message->SetHandled();
    }
    if (!message->IsHandled())
        KZManager::HandleMessage(message);
}

// Messages queued before a pause wait for it to end, and then go behind those posted during the pause.
void KZMessageManager::SetParked(bool parked) {
    KZScopedLock lock(mLock);
    if (parked) {
        MoveAll(mDelayedMessages, mParkedDelayedMessages);
        MoveAll(mReadyMessages, mParkedReadyMessages);
    } else {
        MoveAll(mParkedDelayedMessages, mDelayedMessages);
        MoveAll(mParkedReadyMessages, mReadyMessages);
    }
}

u32 KZMessageManager::Initialize(const KZManagerInitParams* params) {
    const u32 result = KZManager::Initialize(params);
    StartLoad();
    return result;
}

void KZMessageManager::Reset() {
    DestroyQueuedMessages();
    for (KZMessageHub& hub : mHubs)
        hub.RemoveInvalidMembers();
}

void KZMessageManager::Update(f32 deltaTime) {
    {
        KZScopedLock lock(mLock);
        std::erase_if(mDelayedMessages, [&](KZMessage* message) {
            if (!Age(&message->mDelay, deltaTime))
                return false;
            message->mDelay = 0.0;
            mReadyMessages.push_back(message);
            return true;
        });
    }
    // Take one message at a time, because a handler may pause the engine, which parks the rest.
    for (;;) {
        KZMessage* message = nullptr;
        {
            KZScopedLock lock(mLock);
            if (mReadyMessages.empty())
                return;
            message = mReadyMessages.front();
            mReadyMessages.pop_front();
        }
        Deliver(message);
    }
}

void KZMessageManager::Shutdown() {
    KZManager::Shutdown();
    DestroyQueuedMessages();
    KZ_ASSERT(mNumUnpostedMessages == 0, "KZMessageManager: Left over message pointers.");
    KZ_ASSERT(mNumUnpostedData == 0, "KZMessageManager: Left over message data pointers.");
}

void KZMessageManager::DestroyQueuedMessages() {
    KZArray<KZMessage*> messages;
    {
        KZScopedLock lock(mLock);
        MoveAll(mDelayedMessages, messages);
        MoveAll(mReadyMessages, messages);
        MoveAll(mParkedDelayedMessages, messages);
        MoveAll(mParkedReadyMessages, messages);
    }
    for (KZMessage* message : messages)
        delete message;
}

void LogMessageEvent(MessageType type, KZLogLevel level, const char* format, ...) {
    if (gpLog && !gpLog->ShouldLogMessage(type, level))
        return;
    char text[4096];
    int length = 0;
    if (gpLog) {
        constexpr u32 cPrefixLength = sizeof "MessageType::" - 1;
        length =
            std::snprintf(text, sizeof text, "%f[%u]: Message [%s]: ", gpLog->GetSeconds(),
                          gFrameCounter.load(), KZMessageManager::GetMessageTypeName(type) + cPrefixLength);
    }
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text + length, sizeof text - length, format, arguments);
    va_end(arguments);
    if (gpLog)
        gpLog->Output(KZLogCategory::Message, level, text);
    else
        std::fprintf(stderr, "%s\n", text);
}
