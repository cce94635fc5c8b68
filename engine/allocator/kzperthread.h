#pragma once

// Provides one T for each running thread, so that each thread can write to its own without a lock. When a
// thread exits, its T keeps its contents and is reused by the next new thread. A zero-filled T must be valid.

#include <atomic>
#include <cstdlib>

template <class T>
class KZPerThread {
public:
    // Returns null if the thread is exiting and has already given up its T.
    static T* Get() { return tpCurrent ? tpCurrent : Attach(); }

    template <class Function>
    static void ForEach(Function&& function) {
        for (Entry* entry = spEntries.load(std::memory_order_acquire); entry; entry = entry->mpNext)
            function(entry->mValue);
    }

private:
    struct Entry {
        T mValue;
        Entry* mpNext;
        std::atomic<bool> mIsTaken;
    };
    struct Return {
        Entry* mpEntry;
        ~Return() {
            tpCurrent = nullptr;
            tHasEnded = true;
            mpEntry->mIsTaken.store(false, std::memory_order_release);
        }
    };

    static T* Attach() {
        if (tHasEnded)
            return nullptr;
        Entry* entry = spEntries.load(std::memory_order_acquire);
        while (entry && entry->mIsTaken.exchange(true, std::memory_order_acquire))
            entry = entry->mpNext;
        if (!entry) {
            entry = static_cast<Entry*>(std::calloc(1, sizeof(Entry)));
            if (!entry)
                return nullptr;
            entry->mIsTaken.store(true, std::memory_order_relaxed);
            entry->mpNext = spEntries.load(std::memory_order_relaxed);
            while (!spEntries.compare_exchange_weak(entry->mpNext, entry, std::memory_order_release)) {
            }
        }
        tpCurrent = &entry->mValue;
        thread_local Return atThreadEnd{entry};
        return tpCurrent;
    }

    static inline constinit std::atomic<Entry*> spEntries = nullptr;
    static inline constinit thread_local T* tpCurrent = nullptr;
    static inline constinit thread_local bool tHasEnded = false;
};
