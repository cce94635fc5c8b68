#pragma once

// The heap of small blocks. Each thread takes and returns blocks in lists of its own, one for each block
// size, and trades whole batches with the other threads, so a block may be freed on any thread at the same
// small cost.
//
// The region is cut into pages of one block size each, which a page keeps for good. Larger blocks, and all
// once the region is full, come from the fallback.

#include "engine/allocator/kzperthread.h"
#include "engine/core/kztypes.h"

#include <mutex>
#include <utility>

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
        FreeList& list = heap->mLists[sizeClass];
        if (!list.mpFirst && !Refill(list, sizeClass))
            return mpMalloc(size);
        Block* block = list.mpFirst;
        list.mpFirst = block->mpNext;
        ++list.mRoom;
        return block;
    }

    void Free(void* address) {
        const u32 sizeClass = GetSizeClass(address);
        if (sizeClass == 0)
            return mpFree(address);
        Block* block = static_cast<Block*>(address);
        ThreadHeap* heap = KZPerThread<ThreadHeap>::Get();
        if (!heap) {
            block->mpNext = nullptr;
            return ReturnBatch(block, sizeClass);
        }
        FreeList& list = heap->mLists[sizeClass];
        if (list.mRoom == 0)
            MakeRoom(list, sizeClass);
        block->mpNext = list.mpFirst;
        list.mpFirst = block;
        --list.mRoom;
    }

    // The size of one of the heap's own blocks, 0 for a block of the fallback.
    std::size_t GetBlockSize(const void* block) const { return GetSizeClass(block) * 16; }

private:
    static constexpr u32 cClassCount = cLargestBlock / 16 + 1;
    static constexpr std::size_t cPageSize = 65536;

    struct Block {
        Block* mpNext;
        Block* mpNextBatch; // in the first block of a batch that waits for a thread
    };
    // Blocks are taken from and put onto the first list. The spare one is a full batch or empty: it keeps a
    // thread that allocates and frees at a batch's edge from trading at every turn.
    struct FreeList {
        Block* mpFirst;
        Block* mpSpare;
        u32 mRoom;
    };
    struct ThreadHeap {
        FreeList mLists[cClassCount];
    };
    // What the threads share of one block size.
    struct alignas(64) SizeClass {
        std::mutex mLock;
        Block* mpBatches = nullptr;
        char* mpUncut = nullptr; // the rest of the page being cut into blocks
        char* mpPageEnd = nullptr;
    };

    static u32 GetBatchCount(u32 sizeClass);
    u32 GetSizeClass(const void* block) const {
        const std::size_t offset = static_cast<std::size_t>(static_cast<const char*>(block) - mpRegion);
        return offset < mRegionSize ? mpPageClasses[offset / cPageSize] : 0;
    }
    bool Refill(FreeList& list, u32 sizeClass);
    void MakeRoom(FreeList& list, u32 sizeClass);
    void ReturnBatch(Block* batch, u32 sizeClass);

    MallocFunction mpMalloc;
    FreeFunction mpFree;
    char* mpRegion = nullptr;
    std::size_t mRegionSize = 0;
    u8* mpPageClasses = nullptr; // at the region's start
    std::atomic<std::size_t> mNextPage = 0;
    SizeClass mClasses[cClassCount];
};
