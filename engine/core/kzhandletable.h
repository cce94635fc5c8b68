#pragma once

// Finds message targets by their handles. Every message needs one look-up, and in a large battle thousands of
// targets come and go in each frame, so the entries lie in one array. The caller does the locking.

#include "engine/allocator/kzcontainers.h"
#include "engine/core/kzruntimehandle.h"

class KZMessageTarget;

class KZHandleTable {
public:
    // Returns null if no target has the handle.
    KZMessageTarget* Find(RuntimeHandle handle) const { return mEntries[FindPlace(handle)].mTarget; }
    // Does nothing if the handle is taken.
    void Add(RuntimeHandle handle, KZMessageTarget* target);
    // Does nothing if the handle belongs to another target.
    void Remove(RuntimeHandle handle, const KZMessageTarget* target);

private:
    struct Entry {
        RuntimeHandle mHandle = cNoHandle;
        KZMessageTarget* mTarget = nullptr; // null in a free place
    };

    u32 GetHome(RuntimeHandle handle) const;
    // Returns the handle's place, or else the first free one from its home on.
    u32 FindPlace(RuntimeHandle handle) const;
    u32 Wrap(u32 place) const { return place & (static_cast<u32>(mEntries.size()) - 1); }

    KZArray<Entry> mEntries = KZArray<Entry>(1024); // The size is a power of two.
    u32 mCount = 0;
};
