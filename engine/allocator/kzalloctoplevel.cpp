/*
 * Serves the engine's allocations and the global operator new and delete from one heap. Allocate
 * has sLimits take and count a block, fills it where asked and tells the hook. Free goes the same
 * way back and needs the category that the block was allocated with, or the counts go wrong. Start
 * and Stop nest: the first Start records the bytes of each category, and the last Stop compares
 * against them. Allocating also works before Start and after Stop, but once stopped, Free does
 * nothing except in sanitized builds.
 */
#include "engine/allocator/kzalloctoplevel.h"

#include "engine/allocator/kzalloclimitbyflags.h"
#include "engine/utilities/debug/kzcrashhandler.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <cstring>
#include <malloc.h>
#include <mutex>
#include <sys/mman.h>

namespace {

constexpr std::size_t cRegionSize = std::size_t{2} << 30; // Only the part that is in use takes up memory.
constexpr u32 cMostEarlyBlocks = 128;

#ifdef KZ_DEBUG
constexpr bool cMarksMemory = true; // for the pointer checks of kzcheckedcast.h
#else
constexpr bool cMarksMemory = false;
#endif

// The position is the category number, so Audio is 14 and Online 31. A new category needs its name
// at the matching place, as one name too few leaves a null pointer at the end.
const char* const cCategoryNames[cAllocationCategoryCount] = {
    "Default",        "STLOther",   "STLMap",       "STLVector",   "Category4",
    "Particles",      "Category6",  "Category7",    "KZStream",    "KZShaderParameter",
    "Category10",     "Category11", "Category12",   "Assets",      "Audio",
    "Core",           "DeviceIO",   "FileIO",       "Graphics",    "Math",
    "Messages",       "Networking", "Steam",        "Category23",  "Scripting",
    "TerrainWrapper", "Category26", "Jobs",         "UI",          "Utilities",
    "KZVideoPlayer",  "Online",     "Browser",      "AI",          "AssetViewer",
    "Camera",         "EditorMode", "GameplayMode", "ExampleMode", "Havok",
    "Category40",     "MenuMode",   "LauncherMode", "ToolMode",
};

// Static objects allocate before main and free after it, so nothing here has a constructor or destructor that
// runs.
constinit KZAllocStreamflow sHeap(&std::malloc, &std::free);
constinit KZAllocLimitByFlags sLimits(sHeap);
constinit std::mutex sStartLock;
u32 sStartCount = 0;
std::atomic<bool> sHasStarted = false;
std::atomic<bool> sHasStopped = false;
std::atomic<u32> sEarlyBlocks = 0;
u64 sBytesAtStart[cAllocationCategoryCount];

// These are used while no hook is set, so the hook pointers are never null and are called without
// a check.
void IgnoreAllocation(void*, std::size_t, std::size_t, u32, const char*, u32) {}
void IgnoreFree(void*, std::size_t, u32, const char*, u32) {}
void IgnoreText(const char*) {}
constinit std::atomic<KZAllocTopLevel::AllocateHook> sOnAllocate = &IgnoreAllocation;
constinit std::atomic<KZAllocTopLevel::FreeHook> sOnFree = &IgnoreFree;
constinit std::atomic<KZAllocTopLevel::TextHook> sOnText = &IgnoreText;

constinit KZAllocTopLevel sAllocTopLevel;

// Only the low 16 bits are the category: 0x1001F gives 31.
u32 GetCategory(u32 flags) {
    return flags & 0xFFFF;
}

} // namespace

constinit KZAllocTopLevel* const gpAllocTopLevel = &sAllocTopLevel;

const char* KZGetCategoryName(u32 category) {
    return category < cAllocationCategoryCount ? cCategoryNames[category] : "Invalid";
}

// Gives what the block can hold, not what was requested: 100 bytes from the heap's region lie in a
// block of 112. A size of 0 from the heap means that malloc provided the block.
std::size_t KZGetAllocationSize(const void* block, u32 /*flags*/) {
    const std::size_t size = sHeap.GetBlockSize(block);
    return size ? size : malloc_usable_size(const_cast<void*>(block));
}

void KZAllocTopLevel::Start() {
    std::lock_guard lock(sStartLock);
    if (sStartCount++ > 0)
        return;
    sHasStopped = false;
    // Memory that was freed while the allocator was stopped is still counted, but is not a leak of this run.
    for (u32 category = 0; category < cAllocationCategoryCount; ++category)
        sBytesAtStart[category] = GetAllocatedBytes(category);
    // The region is set up once and kept, since blocks from an earlier run may still lie in it.
    if (sHasStarted)
        return;
    // In a sanitized build, or when mmap fails, the heap is not set up and takes every block from
    // malloc.
    if (!cIsSanitized) {
        void* region = mmap(nullptr, cRegionSize, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (region != MAP_FAILED) {
            // With small pages, a walk over thousands of objects spends much of its time on translating addresses.
            madvise(region, cRegionSize, MADV_HUGEPAGE);
            sHeap.SetUp(region, cRegionSize);
        }
    }
    sHasStarted = true;
    // Hooks must be set before the first Start to get these texts. The text hook runs while
    // sStartLock is held, so it must not call Start or Stop.
    for (u32 i = 0; i < sEarlyBlocks; ++i)
        sOnText.load()("Memory was allocated before the allocator was initialized. It will not be tracked!");
}

void KZAllocTopLevel::Stop() {
    std::lock_guard lock(sStartLock);
    // A surplus Stop leaves the count at 0, as the failed assertion skips the decrement.
    if (!KZ_ASSERT(sStartCount > 0, "The allocator was stopped more often than started!") ||
        --sStartCount > 0)
        return;
    KZ_ASSERT(!CheckForLeaks(), "Found memory leak!");
    sHasStopped = !cIsSanitized;
}

void* KZAllocTopLevel::Allocate(std::size_t size, u32 flags, const char* sourceFile, u32 line) {
    void* block = sLimits.Allocate(size, GetCategory(flags));
    if (!block) {
        u64 total = 0;
        for (u32 category = 0; category < cAllocationCategoryCount; ++category)
            total += GetAllocatedBytes(category);
        KZ_FAIL("Failed to allocate memory ( %zu bytes requested, total allocation size: %llu )!", size,
                static_cast<unsigned long long>(total));
        return nullptr;
    }
    if (!sHasStarted.load(std::memory_order_relaxed) && sEarlyBlocks < cMostEarlyBlocks)
        ++sEarlyBlocks;
    if (flags & cAllocateZeroFilled)
        std::memset(block, 0, size);
    else if (cMarksMemory)
        std::memset(block, 0xCD, size);
    sOnAllocate.load(std::memory_order_relaxed)(block, size, size, flags, sourceFile, line);
    return block;
}

void KZAllocTopLevel::Free(void* block, u32 flags, const char* sourceFile, u32 line) {
    if (!block || sHasStopped.load(std::memory_order_relaxed))
        return;
    // Size, hook and marking come before sLimits.Free, because another thread may receive the
    // block right after it. The marking covers the whole block, also the part beyond the requested
    // size.
    const std::size_t size = KZGetAllocationSize(block, flags);
    sOnFree.load(std::memory_order_relaxed)(block, size, GetCategory(flags), sourceFile, line);
    if (cMarksMemory)
        std::memset(block, 0xDD, size);
    sLimits.Free(block, GetCategory(flags));
}

// The aligned block lies inside a larger one.
void* KZAllocTopLevel::AllocateAligned(std::size_t size, std::size_t alignment, u32 flags,
                                       const char* sourceFile, u32 line) {
    alignment = std::max(alignment, sizeof(void*)); // leaves room for the larger block's address
    void* block = Allocate(size + alignment, flags, sourceFile, line);
    if (!block)
        return nullptr;
    // Rounding down and adding one alignment leaves a gap even if the block is already aligned.
    // With an alignment of 32, a block at 0x1010 gives 0x1020, and its address is stored at
    // 0x1018. A block at 0x1000 gives 0x1020 too.
    const std::size_t address = reinterpret_cast<std::size_t>(block) / alignment * alignment + alignment;
    void** aligned = reinterpret_cast<void**>(address);
    aligned[-1] = block;
    return aligned;
}

// Takes only null or pointers from AllocateAligned, as it reads the larger block's address from
// just before them.
void KZAllocTopLevel::FreeAligned(void* block, u32 flags, const char* sourceFile, u32 line) {
    if (block)
        Free(static_cast<void**>(block)[-1], flags, sourceFile, line);
}

// Null puts the empty function back. The three are exchanged one after another, so other threads
// may briefly see old and new hooks mixed.
void KZAllocTopLevel::SetHooks(AllocateHook onAllocate, FreeHook onFree, TextHook onText) {
    sOnAllocate = onAllocate ? onAllocate : &IgnoreAllocation;
    sOnFree = onFree ? onFree : &IgnoreFree;
    sOnText = onText ? onText : &IgnoreText;
}

u64 KZAllocTopLevel::GetAllocatedBytes(u32 category) const {
    return sLimits.GetAllocatedBytes(category);
}

u64 KZAllocTopLevel::GetSmallObjectCount() const {
    return sLimits.GetSmallObjectCount();
}

// Category 0, which the global operators use, is left out. A category with 96 bytes at the start
// and 160 now is reported with 64, and the loop goes on so that each such category is logged.
bool KZAllocTopLevel::CheckForLeaks() const {
    bool found = false;
    for (u32 category = 1; category < cAllocationCategoryCount; ++category) {
        const u64 bytes = GetAllocatedBytes(category);
        if (bytes <= sBytesAtStart[category])
            continue;
        found = true;
        KZLogPrintf(KZLogCategory::Allocator, KZLogLevel::Error, "%s holds %llu bytes more than at the start",
                    KZGetCategoryName(category),
                    static_cast<unsigned long long>(bytes - sBytesAtStart[category]));
    }
    return found;
}

// Where Allocate returns null, this calls the crash handler, so its callers don't check the
// result.
void* KZNew(std::size_t size, u32 flags, const char* sourceFile, u32 line) {
    void* block = gpAllocTopLevel->Allocate(size, flags, sourceFile, line);
    if (!block)
        KZCrashHandler::Crash("Out of memory");
    return block;
}

void* KZNewAligned(std::size_t size, std::size_t alignment, u32 flags, const char* sourceFile, u32 line) {
    void* block = gpAllocTopLevel->AllocateAligned(size, alignment, flags, sourceFile, line);
    if (!block)
        KZCrashHandler::Crash("Out of memory");
    return block;
}

// The standard library's array, sized and nothrow forms all call these, except those that rely on catching an
// exception, which we never throw.

void* operator new(std::size_t size) {
    return KZNew(size, 0, "operator new", 0);
}
void* operator new(std::size_t size, std::align_val_t alignment) {
    return KZNewAligned(size, static_cast<std::size_t>(alignment), 0, "operator new", 0);
}
// Calls Allocate directly, because a nothrow caller expects null and not a crash.
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return gpAllocTopLevel->Allocate(size, 0, "operator new", 0);
}
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept {
    return gpAllocTopLevel->Allocate(size, 0, "operator new", 0);
}
void operator delete(void* block) noexcept {
    gpAllocTopLevel->Free(block, 0, "operator delete", 0);
}
void operator delete(void* block, std::size_t) noexcept {
    gpAllocTopLevel->Free(block, 0, "operator delete", 0);
}
// Aligned blocks need FreeAligned, since their pointer isn't the start of the block that Free
// expects.
void operator delete(void* block, std::align_val_t) noexcept {
    gpAllocTopLevel->FreeAligned(block, 0, "operator delete", 0);
}
void operator delete(void* block, std::size_t, std::align_val_t) noexcept {
    gpAllocTopLevel->FreeAligned(block, 0, "operator delete", 0);
}
