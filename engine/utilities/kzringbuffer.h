#pragma once

// A queue that any thread may push to and one thread drains as a whole. When the ring is full, further values
// go to an overflow list, unless the caller forbids that. One slot always stays free, so a ring of 8 holds 7
// values.

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kzcriticalsection.h"

#include <atomic>
#include <utility>

template <class T>
class KZRingBuffer {
public:
    // Call this once before the first use. The name is given to the lock.
    void Initialize(u32 capacity, const char* name = "KZRingBuffer") {
        if (!KZ_ASSERT(mSlots.empty(), "You shouldn't call Initialize more than once!"))
            return;
        mSlots.resize(capacity);
        mLock.SetName(name);
    }

    // Drops the value and returns false if the ring is full and overflow is not allowed.
    bool Push(T value, bool allowOverflow = true) {
        KZScopedLock lock(mLock);
        const u32 next = Next(mWrite);
        if (next != mRead) {
            mSlots[mWrite] = std::move(value);
            mWrite = next;
            return true;
        }
        if (!allowOverflow)
            return false;
        mOverflow.push_back(std::move(value));
        mIsOverflowed = true;
        return true;
    }

    // Appends everything in the order it was pushed and leaves the ring empty.
    void Drain(KZArray<T>* out) {
        KZScopedLock lock(mLock);
        for (; mRead != mWrite; mRead = Next(mRead))
            out->push_back(std::move(mSlots[mRead]));
        for (T& value : mOverflow)
            out->push_back(std::move(value));
        mOverflow.clear();
        mIsOverflowed = false;
    }

    bool IsOverflowed() const { return mIsOverflowed; }

private:
    u32 Next(u32 index) const { return index + 1 < mSlots.size() ? index + 1 : 0; }

    KZCriticalSection mLock{"KZRingBuffer"};
    KZArray<T> mSlots;
    KZArray<T> mOverflow;
    u32 mWrite = 0;
    u32 mRead = 0;
    std::atomic<bool> mIsOverflowed = false;
};
