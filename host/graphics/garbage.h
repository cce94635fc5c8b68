#pragma once

// Holds the OpenGL names of destroyed resources until the render thread deletes them. Every resource of a
// device shares this list, so a resource may outlive its device.

#include "host/graphics/resources.h"

#include <atomic>
#include <mutex>
#include <utility>

namespace host::graphics {

class Garbage {
public:
    struct Item {
        ObjectKind kind;
        Handle handle;
    };

    u32 TakeId() { return mNextId.fetch_add(1, std::memory_order_relaxed); }

    // This is thread-safe.
    void Add(ObjectKind kind, const Handle& handle) {
        if (handle.name == 0)
            return;
        std::scoped_lock lock(mMutex);
        mItems.push_back({kind, handle});
    }
    std::vector<Item> Take() {
        std::scoped_lock lock(mMutex);
        return std::exchange(mItems, {});
    }

private:
    std::atomic<u32> mNextId{1};
    std::mutex mMutex;
    std::vector<Item> mItems;
};

} // namespace host::graphics
