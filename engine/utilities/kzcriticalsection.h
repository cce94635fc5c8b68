#pragma once

// A named, recursive lock. It may be a static object that is used before and after main.

#include "engine/utilities/kztypes.h"

#include <mutex>

// Call this in each turn of a loop that waits for another thread.
inline void KZPauseProcessor() {
#ifdef __x86_64__
    __builtin_ia32_pause();
#endif
}

class KZCriticalSection {
public:
    constexpr KZCriticalSection() = default;
    explicit constexpr KZCriticalSection(const char* name) : mName(name) {}

    // The name is not copied.
    void SetName(const char* name) { mName = name; }
    const char* GetName() const { return mName; }

    void Enter() {
        KZ_ASSERT(mName, "Please specify a lock name (via SetName) before using the lock");
        if (!mMutex.try_lock())
            Wait();
    }
    void Leave() { mMutex.unlock(); }

private:
    void Wait();

    std::recursive_mutex mMutex;
    const char* mName = nullptr;
};

class KZScopedLock {
public:
    explicit KZScopedLock(KZCriticalSection& lock) : mLock(lock) { mLock.Enter(); }
    ~KZScopedLock() { mLock.Leave(); }
    KZScopedLock(const KZScopedLock&) = delete;
    KZScopedLock& operator=(const KZScopedLock&) = delete;

private:
    KZCriticalSection& mLock;
};
