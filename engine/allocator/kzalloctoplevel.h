#pragma once

// The program's one source of memory. Every block names the category that pays for it and is freed under the
// same one; the categories' bytes are counted, and what is left over at the end is reported as a leak.
//
// Classes choose their category with KZ_MEMORY(Core) among their members, containers through kzcontainers.h,
// and plain `new` counts under Default. All operations are safe on any thread and take no engine lock.

#include "engine/utilities/kztypes.h"

#include <new>

enum class KZAllocationCategory : u32 {
    Default = 0, // global operator new, temporary buffers, strings, whatever static objects keep to the end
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

// Allocation flags: the category in the low 16 bits, and this.
constexpr u32 cAllocateZeroFilled = 1u << 29;

// "Graphics", or "Category23" for a category without a name.
const char* KZGetCategoryName(u32 category);

// How many bytes of the block its owner may use: at least what was asked for.
std::size_t KZGetAllocationSize(const void* block, u32 flags);

class KZAllocTopLevel {
public:
    using AllocateHook = void (*)(void* block, std::size_t size, std::size_t requestedSize, u32 flags,
                                  const char* sourceFile, u32 line);
    using FreeHook = void (*)(void* block, std::size_t size, u32 category, const char* sourceFile, u32 line);
    using TextHook = void (*)(const char* text);

    // Counted: the first start reserves the region of the small blocks, the last stop reports leaks. Memory
    // is to be had before, between and after; what is freed after the last stop is left alone.
    void Start();
    void Stop();

    // A block on a 16-byte boundary, or null when memory is out.
    void* Allocate(std::size_t size, u32 flags, const char* sourceFile, u32 line);
    void Free(void* block, u32 flags, const char* sourceFile, u32 line);

    // The same for types with a greater alignment. Such a block must come back through FreeAligned.
    void* AllocateAligned(std::size_t size, std::size_t alignment, u32 flags, const char* sourceFile,
                          u32 line);
    void FreeAligned(void* block, u32 flags, const char* sourceFile, u32 line);

    // For a memory tracker. Null installs the empty function again.
    void SetHooks(AllocateHook onAllocate, FreeHook onFree, TextHook onText);

    u64 GetAllocatedBytes(u32 category) const;
    // Blocks of at most 2048 bytes.
    u64 GetSmallObjectCount() const;

    // Logs every category but Default that holds more than at the first start; true when there is one.
    bool CheckForLeaks() const;
};

extern KZAllocTopLevel* const gpAllocTopLevel;

// What `new` does: ends the program through the crash handler when memory is out, since it may not return
// null.
void* KZNew(std::size_t size, u32 flags, const char* sourceFile, u32 line);
void* KZNewAligned(std::size_t size, std::size_t alignment, u32 flags, const char* sourceFile, u32 line);

// Among a class's members: its objects, and those of derived classes that do not say otherwise, are allocated
// in this category.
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
