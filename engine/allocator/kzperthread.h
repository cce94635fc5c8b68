#pragma once

// One T for each running thread, so that each can write its own without a lock. A T outlives its thread with
// what it holds and serves the next thread that starts, so their number is that of the threads that ran at
// the same time. T must be good when filled with zeros.

#include <atomic>
#include <cstdlib>

template <class T>
class KZPerThread {
public:
    // Null when the thread is so near its end that its T has been given back.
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
