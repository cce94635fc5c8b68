#pragma once

// A message, with its sender, destination, type, data and delay.
//
// With a delay of 0 the message is delivered inside PostMessage, on the posting thread. A positive delay is
// in seconds. A negative delay counts Updates, so -1 means the next one. Queued messages are delivered in the
// Update job, in the order in which they were posted.

#include "engine/allocator/kzalloctoplevel.h"
#include "engine/core/kzruntimehandle.h"
#include "engine/messages/kzmessagedata.h"
#include "engine/messages/kzmessagetypes.h"

enum KZMessageFlags : u32 {
    cMessageFlag_SubscriberCopy = 0x004, // a broadcast that is being delivered to one subscriber
    cMessageFlag_ManagerOwned = 0x010,   // made by CreateMessage; the manager deletes it after delivery
    cMessageFlag_OwnsData = 0x020,       // the data is deleted with the message
    cMessageFlag_Handled = 0x100,        // a handler has consumed it, so no further ones run
};

class KZMessage {
public:
    KZMessage() = default;
    ~KZMessage();
    KZMessage(const KZMessage&) = delete;
    KZMessage& operator=(const KZMessage&) = delete;

    bool IsHandled() const { return mFlags & cMessageFlag_Handled; }
    void SetHandled() { mFlags |= cMessageFlag_Handled; }

    RuntimeHandle mSender = cNoHandle;
    RuntimeHandle mDestination = cNoHandle; // a handle, or cSubscribers
    u32 mFlags = 0;
    MessageType mType = MessageType::InvalidType;
    f64 mDelay = 0.0;
    KZMessageDataBase* mData = nullptr;

    KZ_MEMORY(Messages);

private:
    friend class KZMessageManager;
    bool mIsUnposted = false; // made by CreateMessage and not yet posted
};
