#include "engine/allocator/kzallocstreamflow.h"

#include <algorithm>

void KZAllocStreamflow::SetUp(void* region, std::size_t size) {
    mpPageClasses = static_cast<u8*>(region);
    mNextPage = (size / cPageSize + cPageSize - 1) / cPageSize;
    mRegionSize = size / cPageSize * cPageSize;
    mpRegion = static_cast<char*>(region);
}

u32 KZAllocStreamflow::GetBatchCount(u32 sizeClass) {
    return std::clamp(8192 / (sizeClass * 16), 4u, 128u);
}

// Gives the empty list blocks: its spare batch, one that another thread returned, or a freshly cut one.
bool KZAllocStreamflow::Refill(FreeList& list, u32 sizeClass) {
    list.mRoom = 0;
    if (list.mpSpare) {
        list.mpFirst = std::exchange(list.mpSpare, nullptr);
        return true;
    }
    SizeClass& shared = mClasses[sizeClass];
    std::lock_guard lock(shared.mLock);
    if (shared.mpBatches) {
        list.mpFirst = shared.mpBatches;
        shared.mpBatches = list.mpFirst->mpNextBatch;
        return true;
    }
    const std::size_t blockSize = sizeClass * 16;
    if (shared.mpUncut + blockSize > shared.mpPageEnd) {
        if (mNextPage >= mRegionSize / cPageSize)
            return false;
        const std::size_t page = mNextPage++;
        if (page >= mRegionSize / cPageSize)
            return false;
        mpPageClasses[page] = static_cast<u8>(sizeClass);
        shared.mpUncut = mpRegion + page * cPageSize;
        shared.mpPageEnd = shared.mpUncut + cPageSize;
    }
    for (u32 count = GetBatchCount(sizeClass); count && shared.mpUncut + blockSize <= shared.mpPageEnd;
         --count) {
        Block* block = reinterpret_cast<Block*>(shared.mpUncut);
        block->mpNext = list.mpFirst;
        list.mpFirst = block;
        shared.mpUncut += blockSize;
    }
    return true;
}

void KZAllocStreamflow::MakeRoom(FreeList& list, u32 sizeClass) {
    if (list.mpSpare)
        ReturnBatch(list.mpSpare, sizeClass);
    list.mpSpare = std::exchange(list.mpFirst, nullptr);
    list.mRoom = GetBatchCount(sizeClass);
}

void KZAllocStreamflow::ReturnBatch(Block* batch, u32 sizeClass) {
    SizeClass& shared = mClasses[sizeClass];
    std::lock_guard lock(shared.mLock);
    batch->mpNextBatch = shared.mpBatches;
    shared.mpBatches = batch;
}
