#include "engine/core/kzhandletable.h"

#include <utility>

// Consecutive handles are often used together, so each run of them shares a cache line. The runs are scattered.
u32 KZHandleTable::GetHome(RuntimeHandle handle) const {
    constexpr u32 cRunLength = 4;
    const u32 scattered = handle / cRunLength * 0x9E3779B9u;
    return Wrap(static_cast<u32>(scattered * mEntries.size() >> 32) / cRunLength * cRunLength +
                handle % cRunLength);
}

u32 KZHandleTable::FindPlace(RuntimeHandle handle) const {
    u32 place = GetHome(handle);
    while (mEntries[place].mTarget && mEntries[place].mHandle != handle)
        place = Wrap(place + 1);
    return place;
}

void KZHandleTable::Add(RuntimeHandle handle, KZMessageTarget* target) {
    Entry& entry = mEntries[FindPlace(handle)];
    if (entry.mTarget)
        return;
    entry = {handle, target};
    if (++mCount <= mEntries.size() / 3)
        return;
    for (const Entry& old : std::exchange(mEntries, KZArray<Entry>(2 * mEntries.size()))) {
        if (old.mTarget)
            mEntries[FindPlace(old.mHandle)] = old;
    }
}

void KZHandleTable::Remove(RuntimeHandle handle, const KZMessageTarget* target) {
    u32 gap = FindPlace(handle);
    if (mEntries[gap].mTarget != target)
        return;
    --mCount;
    // A search stops at a gap, so each entry that lies behind the gap, as seen from its home, moves into it.
    for (u32 place = Wrap(gap + 1); mEntries[place].mTarget; place = Wrap(place + 1)) {
        if (Wrap(place - GetHome(mEntries[place].mHandle)) >= Wrap(place - gap))
            mEntries[std::exchange(gap, place)] = mEntries[place];
    }
    mEntries[gap] = {};
}
