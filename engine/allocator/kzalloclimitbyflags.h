#pragma once

// Counts what each category holds. Every thread counts for itself, and only who asks for a sum pays for
// adding up.

#include "engine/allocator/kzallocstreamflow.h"
#include "engine/allocator/kzalloctoplevel.h"

class KZAllocLimitByFlags {
public:
    constexpr explicit KZAllocLimitByFlags(KZAllocStreamflow& heap) : mHeap(heap) {}

    void* Allocate(std::size_t size, u32 category);
    void Free(void* block, u32 category);

    // A category that freed more than it allocated is reported, and starts again at 0.
    u64 GetAllocatedBytes(u32 category);
    // How many blocks of at most KZAllocStreamflow::cLargestBlock bytes there are.
    u64 GetSmallObjectCount();

private:
    // Both sides only ever grow. The freed one is added up first: whatever is in it is in the allocated one
    // too.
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
    Counters mShared{}; // by threads near their end
};
