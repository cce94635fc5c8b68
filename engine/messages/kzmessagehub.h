#pragma once

// A locked list of handles in the order they joined, and the subscribers of one message type.

#include "engine/allocator/kzcontainers.h"
#include "engine/core/kzruntimehandle.h"
#include "engine/fileio/kzserializable.h"
#include "engine/utilities/kzcriticalsection.h"

#include <atomic>

class KZMessage;

class KZGroup : public KZTypedClass {
public:
    // Nothing happens for a handle that is a member.
    void Add(RuntimeHandle handle, bool atFront = false);
    // False when the group never had a member.
    bool Remove(RuntimeHandle handle);
    // Drops the handles that no object has any more.
    void RemoveInvalidMembers();
    void GetMembers(KZArray<RuntimeHandle>* out) const;

private:
    void Renumber();

    // Removing leaves a gap, so that thousands of members can go in one frame; gaps close now and then.
    KZArray<RuntimeHandle> mMembers;
    KZHashMap<RuntimeHandle, u32> mPositions;
    // Of all members so far. Most groups hold only old objects, and so need not be searched for a young one.
    std::atomic<RuntimeHandle> mHighestHandle = cNoHandle;
    mutable KZCriticalSection mLock{"KZGroup"};

    KZ_CLASS(KZGroup, KZTypedClass)
};

class KZMessageHub : public KZGroup {
public:
    // Delivers the message to each subscriber of this moment in turn, whatever one of them does to it or to
    // the subscriptions.
    void Deliver(KZMessage* message);

    KZ_CLASS(KZMessageHub, KZGroup)
};
