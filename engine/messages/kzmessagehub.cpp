#include "engine/messages/kzmessagehub.h"

#include "engine/messages/kzmessagemanager.h"

#include <algorithm>

void KZGroup::Add(RuntimeHandle handle, bool atFront) {
    KZScopedLock lock(mLock);
    if (!mPositions.try_emplace(handle, static_cast<u32>(mMembers.size())).second)
        return;
    if (handle > mHighestHandle)
        mHighestHandle = handle;
    mMembers.insert(atFront ? mMembers.begin() : mMembers.end(), handle);
    if (atFront)
        Renumber();
}

bool KZGroup::Remove(RuntimeHandle handle) {
    if (const RuntimeHandle highest = mHighestHandle; handle > highest || highest == cNoHandle)
        return highest != cNoHandle;
    KZScopedLock lock(mLock);
    const auto position = mPositions.find(handle);
    if (position == mPositions.end())
        return true;
    mMembers[position->second] = cNoHandle;
    mPositions.erase(position);
    if (mMembers.size() > 2 * mPositions.size() + 16)
        Renumber();
    return true;
}

void KZGroup::RemoveInvalidMembers() {
    KZArray<RuntimeHandle> members;
    GetMembers(&members);
    for (const RuntimeHandle handle : members) {
        if (!gpObjectManager->GetObjectByHandle(handle))
            Remove(handle);
    }
}

void KZGroup::GetMembers(KZArray<RuntimeHandle>* out) const {
    KZScopedLock lock(mLock);
    out->clear();
    out->reserve(mPositions.size());
    std::remove_copy(mMembers.begin(), mMembers.end(), std::back_inserter(*out), cNoHandle);
}

void KZGroup::Renumber() {
    std::erase(mMembers, cNoHandle);
    for (u32 i = 0; i < mMembers.size(); ++i)
        mPositions[mMembers[i]] = i;
}

void KZMessageHub::Deliver(KZMessage* message) {
    // All subscribers get the same message object, so no single delivery may delete it.
    constexpr u32 cOwnership = cMessageFlag_ManagerOwned | cMessageFlag_OwnsData;
    const u32 ownership = message->mFlags & cOwnership;
    message->mFlags &= ~cOwnership;

    KZArray<RuntimeHandle> members;
    GetMembers(&members);
    for (const RuntimeHandle member : members) {
        message->mDestination = member;
        message->mFlags = (message->mFlags & ~cMessageFlag_Handled) | cMessageFlag_SubscriberCopy;
        gpMessageManager->PostMessage(message);
    }
    message->mDestination = cSubscribers;
    message->mFlags |= ownership;
}
