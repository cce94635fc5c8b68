#pragma once

// One message on its way: who sends it, to whom, what it is about, and when it is due.
//
// A delay of 0 delivers inside PostMessage, on the posting thread. A positive delay counts seconds, a
// negative one Updates: -1 is the next. Whatever is queued arrives in the Update job, in the order posted.

#include "engine/allocator/kzalloctoplevel.h"
#include "engine/core/kzruntimehandle.h"
#include "engine/messages/kzmessagedata.h"
#include "engine/messages/kzmessagetypes.h"

enum KZMessageFlags : u32 {
    cMessageFlag_SubscriberCopy = 0x004, // a broadcast on its way to one subscriber
    cMessageFlag_ManagerOwned = 0x010,   // made by CreateMessage; the manager deletes it after delivery
    cMessageFlag_OwnsData = 0x020,       // the data dies with the message
    cMessageFlag_Handled = 0x100,        // somebody has claimed it: nobody further is asked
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
    RuntimeHandle mDestination = cNoHandle; // or cSubscribers
    u32 mFlags = 0;
    MessageType mType = MessageType::InvalidType;
    f64 mDelay = 0.0;
    KZMessageDataBase* mData = nullptr;

    KZ_MEMORY(Messages);

private:
    friend class KZMessageManager;
    bool mIsUnposted = false; // made by CreateMessage and not yet posted
};
