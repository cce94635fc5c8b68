#pragma once

// The allocator for all of the program's memory. Every block is allocated under a category and must be freed
// under the same one. The bytes of each category are counted, and any that remain at the end are reported as
// a leak.
//
// A class chooses its category with KZ_MEMORY(Core) in its body, and containers do so through kzcontainers.h.
// Plain `new` counts as Default. All functions are thread-safe and take no engine lock.

#include "engine/utilities/kztypes.h"

#include <new>

enum class KZAllocationCategory : u32 {
    Default = 0, // global operator new, temporary buffers, strings and the memory of static objects
    STLOther = 1,
    STLMap = 2,
    STLVector = 3,
    Particles = 5,
    KZStream = 8,
    KZShaderParameter = 9,
    Assets = 13,
    Audio = 14,
    Core = 15,
    DeviceIO = 16,
    FileIO = 17,
    Graphics = 18,
    Math = 19,
    Messages = 20,
    Networking = 21,
    Steam = 22,
    Scripting = 24,
    TerrainWrapper = 25,
    Jobs = 27,
    UI = 28,
    Utilities = 29,
    KZVideoPlayer = 30,
    Online = 31,
    Browser = 32,
    AI = 33,
    AssetViewer = 34,
    Camera = 35,
    EditorMode = 36,
    GameplayMode = 37,
    ExampleMode = 38,
    Havok = 39,
    MenuMode = 41,
    LauncherMode = 42,
    ToolMode = 43,
};
constexpr u32 cAllocationCategoryCount = 44;

// Allocation flags hold the category in their low 16 bits, and may include this bit.
constexpr u32 cAllocateZeroFilled = 1u << 29;

// Returns a name such as "Graphics", or "Category23" for an unnamed category.
const char* KZGetCategoryName(u32 category);

// Returns the usable size of the block, which is at least the requested size.
std::size_t KZGetAllocationSize(const void* block, u32 flags);

class KZAllocTopLevel {
public:
    using AllocateHook = void (*)(void* block, std::size_t size, std::size_t requestedSize, u32 flags,
                                  const char* sourceFile, u32 line);
    using FreeHook = void (*)(void* block, std::size_t size, u32 category, const char* sourceFile, u32 line);
    using TextHook = void (*)(const char* text);

    // Calls may be nested. The first Start reserves the region for small blocks, and the last Stop reports
    // leaks. Allocation also works before Start and after Stop, but freeing does nothing after the last Stop.
    void Start();
    void Stop();

    // Returns a 16-byte aligned block, or null if memory has run out.
    void* Allocate(std::size_t size, u32 flags, const char* sourceFile, u32 line);
    void Free(void* block, u32 flags, const char* sourceFile, u32 line);

    // Allocates a block with a larger alignment. It must be freed with FreeAligned.
    void* AllocateAligned(std::size_t size, std::size_t alignment, u32 flags, const char* sourceFile,
                          u32 line);
    void FreeAligned(void* block, u32 flags, const char* sourceFile, u32 line);

    // Installs the callbacks of a memory tracker. Passing null removes a callback.
    void SetHooks(AllocateHook onAllocate, FreeHook onFree, TextHook onText);

    u64 GetAllocatedBytes(u32 category) const;
    // Returns the number of live blocks of at most 2048 bytes.
    u64 GetSmallObjectCount() const;

    // Logs every category except Default that holds more than it did at the first Start. Returns true if
    // there is one.
    bool CheckForLeaks() const;
};

extern KZAllocTopLevel* const gpAllocTopLevel;

// These implement `new`. They may not return null, so they end the program through the crash handler if
// memory runs out.
void* KZNew(std::size_t size, u32 flags, const char* sourceFile, u32 line);
void* KZNewAligned(std::size_t size, std::size_t alignment, u32 flags, const char* sourceFile, u32 line);

// Put this in a class body to allocate the class's objects in the category. Derived classes inherit it unless
// they choose their own.
#define KZ_MEMORY(Category) KZ_MEMORY_OF(KZAllocationCategory::Category)
#define KZ_MEMORY_OF(category)                                                                               \
    static void* operator new(std::size_t size) {                                                            \
        return KZNew(size, static_cast<u32>(category), __FILE__, __LINE__);                                  \
    }                                                                                                        \
    static void* operator new(std::size_t size, std::align_val_t alignment) {                                \
        return KZNewAligned(size, static_cast<std::size_t>(alignment), static_cast<u32>(category), __FILE__, \
                            __LINE__);                                                                       \
    }                                                                                                        \
    static void* operator new(std::size_t, void* place) noexcept {                                           \
        return place;                                                                                        \
    }                                                                                                        \
    static void operator delete(void* block) noexcept {                                                      \
        gpAllocTopLevel->Free(block, static_cast<u32>(category), __FILE__, __LINE__);                        \
    }                                                                                                        \
    static void operator delete(void* block, std::align_val_t) noexcept {                                    \
        gpAllocTopLevel->FreeAligned(block, static_cast<u32>(category), __FILE__, __LINE__);                 \
    }                                                                                                        \
    static void operator delete(void*, void*) noexcept {}                                                    \
    static_assert(true)
