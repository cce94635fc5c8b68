#pragma once

// The heap of small blocks. Each thread takes free blocks from batches of its own and puts them back there, and
// trades whole batches with the other threads, so a block may be freed on any thread at the same small cost. A
// batch lists its blocks: their own memory, which is often in another core's cache, is never touched.
//
// The region is cut into pages of one block size each, which a page keeps for good. Larger blocks, and all once the
// region is full, come from the fallback.

#include "engine/allocator/kzperthread.h"
#include "engine/utilities/kztypes.h"

#include <mutex>

class KZAllocStreamflow {
public:
    static constexpr std::size_t cLargestBlock = 2048;
    using MallocFunction = void* (*)(std::size_t size);
    using FreeFunction = void (*)(void* block);

    // Until SetUp every block comes from the fallback.
    constexpr KZAllocStreamflow(MallocFunction fallbackMalloc, FreeFunction fallbackFree)
        : mpMalloc(fallbackMalloc), mpFree(fallbackFree) {}
    void SetUp(void* region, std::size_t size);

    // On a 16-byte boundary, or null.
    void* Allocate(std::size_t size) {
        if (size > cLargestBlock || !mpRegion)
            return mpMalloc(size);
        const u32 sizeClass = size ? static_cast<u32>((size + 15) / 16) : 1;
        ThreadHeap* heap = KZPerThread<ThreadHeap>::Get();
        if (!heap)
            return mpMalloc(size);
        Batches& own = heap->mBatches[sizeClass];
        if ((!own.mpCurrent || own.mpCurrent->mCount == 0) && !Refill(own, sizeClass))
            return mpMalloc(size);
        return own.mpCurrent->mBlocks[--own.mpCurrent->mCount];
    }

    void Free(void* block) {
        const u32 sizeClass = GetSizeClass(block);
        if (sizeClass == 0)
            return mpFree(block);
        if (ThreadHeap* heap = KZPerThread<ThreadHeap>::Get())
            return Put(block, heap->mBatches[sizeClass], sizeClass);
        std::lock_guard lock(mEndingThreadsLock);
        Put(block, mEndingThreads.mBatches[sizeClass], sizeClass);
    }

    // The size of one of the heap's own blocks, 0 for a block of the fallback.
    std::size_t GetBlockSize(const void* block) const { return GetSizeClass(block) * 16; }

private:
    static constexpr u32 cClassCount = cLargestBlock / 16 + 1;
    static constexpr std::size_t cPageSize = 65536;

    struct Batch {
        Batch* mpNext;
        u32 mCount;
        u32 mLimit;
        void* mBlocks[62];
    };
    // The spare batch is full or empty. It keeps a thread that allocates and frees at a batch's edge from trading
    // at every turn.
    struct Batches {
        Batch* mpCurrent;
        Batch* mpSpare;
    };
    struct ThreadHeap {
        Batches mBatches[cClassCount];
    };
    // What the threads share of one block size.
    struct alignas(64) SizeClass {
        std::mutex mLock;
        Batch* mpFull = nullptr;
        Batch* mpEmpty = nullptr;
        char* mpUncut = nullptr; // the rest of the page being cut into blocks
        char* mpPageEnd = nullptr;
    };

    u32 GetSizeClass(const void* block) const {
        const std::size_t offset = static_cast<std::size_t>(static_cast<const char*>(block) - mpRegion);
        return offset < mRegionSize ? mpPageClasses[offset / cPageSize] : 0;
    }
    void Put(void* block, Batches& own, u32 sizeClass) {
        if ((!own.mpCurrent || own.mpCurrent->mCount == own.mpCurrent->mLimit) && !MakeRoom(own, sizeClass))
            return; // no memory is left to remember it
        own.mpCurrent->mBlocks[own.mpCurrent->mCount++] = block;
    }
    bool Refill(Batches& own, u32 sizeClass);
    bool MakeRoom(Batches& own, u32 sizeClass);
    Batch* TakeEmptyBatch(SizeClass& shared, u32 sizeClass);
    bool Cut(Batch& batch, SizeClass& shared, u32 sizeClass);

    MallocFunction mpMalloc;
    FreeFunction mpFree;
    char* mpRegion = nullptr;
    std::size_t mRegionSize = 0;
    u8* mpPageClasses = nullptr; // at the region's start
    std::atomic<std::size_t> mNextPage = 0;
    SizeClass mClasses[cClassCount];
    std::mutex mEndingThreadsLock;
    ThreadHeap mEndingThreads{};
};
