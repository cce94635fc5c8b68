#pragma once

// Counts the bytes that each category has allocated. Each thread has its own counters, which are only added
// up when a total is requested.

#include "engine/allocator/kzallocstreamflow.h"
#include "engine/allocator/kzalloctoplevel.h"

class KZAllocLimitByFlags {
public:
    constexpr explicit KZAllocLimitByFlags(KZAllocStreamflow& heap) : mHeap(heap) {}

    void* Allocate(std::size_t size, u32 category);
    void Free(void* block, u32 category);

    // If a category has freed more than it allocated, this asserts and resets it to 0.
    u64 GetAllocatedBytes(u32 category);
    // Returns the number of live blocks of at most KZAllocStreamflow::cLargestBlock bytes.
    u64 GetSmallObjectCount();

private:
    // Both counts only increase. The freed bytes are summed first, so that every one of them is also in the
    // allocated sum.
    struct Counter {
        std::atomic<u64> mAllocated;
        std::atomic<u64> mFreed;
    };
    struct Counters {
        Counter mBytes[cAllocationCategoryCount];
        Counter mSmallObjects;
    };

    void Count(std::size_t size, u32 category, std::atomic<u64> Counter::*side);
    struct Sums {
        u64 mAllocated = 0;
        u64 mFreed = 0;
    };
    template <class Select>
    Sums AddUp(Select&& select);

    KZAllocStreamflow& mHeap;
    Counters mShared{}; // used by threads that are exiting
};
