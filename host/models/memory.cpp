/*
 * Provides one memory resource that hands its requests to two replaceable callbacks. Both must be
 * set before the first allocation, because memory is released by whichever callback is set at that
 * time.
 */
#include "host/models/memory.h"

#include "host/models/models.h"

#include <cstdlib>
#include <new>

namespace host::models {
namespace {

class CallbackMemory : public std::pmr::memory_resource {
public:
    void* (*mAllocate)(size_t size, size_t alignment) = [](size_t size, size_t alignment) {
        // aligned_alloc expects a multiple of the alignment, so 20 bytes aligned to 16 become 32.
        return std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
    };
    void (*mRelease)(void* memory) = std::free;

private:
    void* do_allocate(size_t size, size_t alignment) override {
        void* memory = mAllocate(size, alignment);
        // A memory resource must not return null, so failure becomes an exception.
        if (!memory) {
            throw std::bad_alloc();
        }
        return memory;
    }
    void do_deallocate(void* memory, size_t, size_t) override { mRelease(memory); }
    bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override {
        return this == &other;
    }
};

constinit CallbackMemory gMemory; // other static objects may set its callbacks

} // namespace

std::pmr::memory_resource* Memory() {
    return &gMemory;
}

void GrannySetAllocator(void* (*allocate)(size_t size, size_t alignment), void (*release)(void* memory)) {
    gMemory.mAllocate = allocate;
    gMemory.mRelease = release;
}

} // namespace host::models
