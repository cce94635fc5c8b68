#pragma once

// KZGroup is a thread-safe list of handles in the order in which they were added. KZMessageHub is the group
// of subscribers to one message type.

#include "engine/allocator/kzcontainers.h"
#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzserializable.h"
#include "engine/utilities/kzcriticalsection.h"

#include <atomic>

class KZMessage;

class KZGroup : public KZTypedClass {
public:
    // Does nothing if the handle is already a member.
    void Add(RuntimeHandle handle, bool atFront = false);
    // Returns false only if the group has never had a member.
    bool Remove(RuntimeHandle handle);
    // Removes the handles of deleted objects.
    void RemoveInvalidMembers();
    void GetMembers(KZArray<RuntimeHandle>* out) const;

private:
    void Renumber();

    // Removing a member leaves a gap, so that thousands can be removed cheaply in one frame. The list is
    // compacted once it is mostly gaps.
    KZArray<RuntimeHandle> mMembers;
    KZHashMap<RuntimeHandle, u32> mPositions;
    // The highest handle that has ever been a member. Most groups hold only old objects, so they need not be
    // searched for a newer one.
    std::atomic<RuntimeHandle> mHighestHandle = cNoHandle;
    mutable KZCriticalSection mLock{"KZGroup"};

    KZ_CLASS(KZGroup, KZTypedClass)
};

class KZMessageHub : public KZGroup {
public:
    // Delivers the message to each current subscriber in turn, even if one of them marks it as handled or
    // changes the subscriptions.
    void Deliver(KZMessage* message);

    KZ_CLASS(KZMessageHub, KZGroup)
};
