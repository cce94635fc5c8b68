#pragma once

// The heap for small blocks. Each thread allocates from and frees into its own batches of free blocks, and
// exchanges whole batches with other threads. Freeing is therefore equally cheap on any thread. A batch is an
// array of pointers, so the blocks' own memory, which is often in another core's cache, is never touched.
//
// The region is divided into pages, and each page permanently serves one block size. Larger blocks come from
// the fallback allocator, as do all blocks once the region is full.

#include "engine/allocator/kzperthread.h"
#include "engine/utilities/kztypes.h"

#include <mutex>

class KZAllocStreamflow {
public:
    static constexpr std::size_t cLargestBlock = 2048;
    using MallocFunction = void* (*)(std::size_t size);
    using FreeFunction = void (*)(void* block);

    // Until SetUp is called, every block comes from the fallback allocator.
    constexpr KZAllocStreamflow(MallocFunction fallbackMalloc, FreeFunction fallbackFree)
        : mpMalloc(fallbackMalloc), mpFree(fallbackFree) {}
    void SetUp(void* region, std::size_t size);

    // Returns a 16-byte aligned block, or null.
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

    // Returns the size of a block from this heap, or 0 for a block from the fallback allocator.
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
    // The spare batch is always either full or empty. It prevents an exchange on every call when a thread
    // alternately allocates and frees at a batch boundary.
    struct Batches {
        Batch* mpCurrent;
        Batch* mpSpare;
    };
    struct ThreadHeap {
        Batches mBatches[cClassCount];
    };
    // The state that all threads share for one block size.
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
            return; // without memory for a batch, the block is leaked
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
