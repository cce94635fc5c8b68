/*
 * Passes blocks to and from the heap and books their sizes by category. Count adds to the calling
 * thread's counters, or to mShared when the thread has none, and never subtracts: allocating and
 * freeing raise separate sums. AddUp joins mShared and the threads' counters on demand, and the
 * getters take the difference.
 */
#include "engine/allocator/kzalloclimitbyflags.h"

void* KZAllocLimitByFlags::Allocate(std::size_t size, u32 category) {
    void* block = mHeap.Allocate(size);
    if (block)
        Count(KZGetAllocationSize(block, category), category, &Counter::mAllocated);
    return block;
}

void KZAllocLimitByFlags::Free(void* block, u32 category) {
    // The size must be read before the block goes back. Both sides count the block's actual size,
    // so a 20-byte request served from the heap's region adds 32 to each.
    Count(KZGetAllocationSize(block, category), category, &Counter::mFreed);
    mHeap.Free(block);
}

void KZAllocLimitByFlags::Count(std::size_t size, u32 category, std::atomic<u64> Counter::*side) {
    if (category >= cAllocationCategoryCount) {
        KZ_FAIL("Tried to allocate memory that did not have a valid allocation index!");
        category = 0;
    }
    const u64 smallObjects = size <= KZAllocStreamflow::cLargestBlock;
    if (Counters* own = KZPerThread<Counters>::Get()) {
        // Only this thread writes these counters, so no locked instruction is needed.
        auto add = [](std::atomic<u64>& sum, u64 value) {
            sum.store(sum.load(std::memory_order_relaxed) + value, std::memory_order_release);
        };
        add(own->mBytes[category].*side, size);
        add(own->mSmallObjects.*side, smallObjects);
    } else {
        mShared.mBytes[category].*side += size;
        mShared.mSmallObjects.*side += smallObjects;
    }
}

template <class Select>
KZAllocLimitByFlags::Sums KZAllocLimitByFlags::AddUp(Select&& select) {
    // These loads pair with the release stores in Count, so a free that is seen here brings its
    // allocation into view before mAllocated is read.
    Sums sums{.mFreed = select(mShared).mFreed};
    KZPerThread<Counters>::ForEach([&](Counters& counters) { sums.mFreed += select(counters).mFreed; });
    sums.mAllocated = select(mShared).mAllocated;
    KZPerThread<Counters>::ForEach(
        [&](Counters& counters) { sums.mAllocated += select(counters).mAllocated; });
    return sums;
}

u64 KZAllocLimitByFlags::GetAllocatedBytes(u32 category) {
    const Sums sums = AddUp([category](Counters& counters) -> Counter& { return counters.mBytes[category]; });
    if (sums.mFreed <= sums.mAllocated)
        return sums.mAllocated - sums.mFreed;
    const u64 excess = sums.mFreed - sums.mAllocated;
    // With 130 bytes freed and 100 allocated, 30 are added here, and the next call finds 130 on
    // both sides.
    mShared.mBytes[category].mAllocated += excess;
    KZ_FAIL("We just tried to free more memory then we allocated by %llu bytes (%llu - %llu)!",
            static_cast<unsigned long long>(excess), static_cast<unsigned long long>(sums.mFreed),
            static_cast<unsigned long long>(sums.mAllocated));
    return 0;
}

u64 KZAllocLimitByFlags::GetSmallObjectCount() {
    const Sums sums = AddUp([](Counters& counters) -> Counter& { return counters.mSmallObjects; });
    return sums.mAllocated - sums.mFreed;
}
