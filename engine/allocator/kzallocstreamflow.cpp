#include "engine/allocator/kzallocstreamflow.h"

#include <algorithm>
#include <utility>

namespace {

template <class Batch>
void Push(Batch*& list, Batch* batch) {
    batch->mpNext = list;
    list = batch;
}

template <class Batch>
Batch* Pop(Batch*& list) {
    return std::exchange(list, list->mpNext);
}

} // namespace

// The region begins with a table that has one byte for each page. Blocks start on the first page behind it.
void KZAllocStreamflow::SetUp(void* region, std::size_t size) {
    mpPageClasses = static_cast<u8*>(region);
    mNextPage = (size / cPageSize + cPageSize - 1) / cPageSize;
    mRegionSize = size / cPageSize * cPageSize;
    mpRegion = static_cast<char*>(region);
}

// Replaces the empty batch with the spare one, one from another thread, or newly cut blocks.
bool KZAllocStreamflow::Refill(Batches& own, u32 sizeClass) {
    if (own.mpSpare && own.mpSpare->mCount) {
        std::swap(own.mpCurrent, own.mpSpare);
        return true;
    }
    SizeClass& shared = mClasses[sizeClass];
    std::lock_guard lock(shared.mLock);
    if (shared.mpFull) {
        if (own.mpCurrent)
            Push(shared.mpEmpty, own.mpCurrent);
        own.mpCurrent = Pop(shared.mpFull);
        return true;
    }
    if (!own.mpCurrent)
        own.mpCurrent = TakeEmptyBatch(shared, sizeClass);
    return own.mpCurrent && Cut(*own.mpCurrent, shared, sizeClass);
}

// Replaces the full batch with an empty one.
bool KZAllocStreamflow::MakeRoom(Batches& own, u32 sizeClass) {
    if (own.mpSpare && own.mpSpare->mCount == 0) {
        std::swap(own.mpCurrent, own.mpSpare);
        return true;
    }
    SizeClass& shared = mClasses[sizeClass];
    std::lock_guard lock(shared.mLock);
    Batch* empty = TakeEmptyBatch(shared, sizeClass);
    if (!empty)
        return false;
    if (own.mpSpare)
        Push(shared.mpFull, own.mpSpare);
    own.mpSpare = std::exchange(own.mpCurrent, empty);
    return true;
}

KZAllocStreamflow::Batch* KZAllocStreamflow::TakeEmptyBatch(SizeClass& shared, u32 sizeClass) {
    if (shared.mpEmpty)
        return Pop(shared.mpEmpty);
    Batch* batch = static_cast<Batch*>(mpMalloc(sizeof(Batch)));
    if (batch) {
        batch->mCount = 0;
        // A batch holds 16 KB of blocks, within these limits. A thread keeps at most two batches of each size from the
        // other threads.
        batch->mLimit = std::clamp<u32>(16384 / (sizeClass * 16), 8, std::size(batch->mBlocks));
    }
    return batch;
}

// Fills the batch with new blocks. Returns false if the region is full.
bool KZAllocStreamflow::Cut(Batch& batch, SizeClass& shared, u32 sizeClass) {
    const std::size_t blockSize = sizeClass * 16;
    if (shared.mpUncut + blockSize > shared.mpPageEnd) {
        const std::size_t pageCount = mRegionSize / cPageSize;
        const std::size_t page = mNextPage < pageCount ? mNextPage++ : pageCount;
        if (page >= pageCount)
            return false;
        mpPageClasses[page] = static_cast<u8>(sizeClass);
        shared.mpUncut = mpRegion + page * cPageSize;
        shared.mpPageEnd = shared.mpUncut + cPageSize;
    }
    for (; batch.mCount < batch.mLimit && shared.mpUncut + blockSize <= shared.mpPageEnd;
         shared.mpUncut += blockSize)
        batch.mBlocks[batch.mCount++] = shared.mpUncut;
    return true;
}
