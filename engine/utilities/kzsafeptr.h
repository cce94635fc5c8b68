#pragma once

// Weak pointers that become null on every thread once their object is deleted.
//     class Tower : public KZSafePtrType { ... };
//     KZSafePtr<Tower> target = tower;
//     if (target) target->Fire();
// Objects are deleted only in the End Frame job, so a pointer that is tested in another job stays valid until
// that job ends. Copying a safe pointer costs as much as copying a std::weak_ptr, and reading it takes no
// lock.

#include "engine/utilities/kztypes.h"

#include <atomic>
#include <cstdint>
#include <type_traits>
#include <utility>

// Starts to load memory into the cache. The address need not be valid.
inline void KZPrefetch(const void* address, u32 numBytes) {
    constexpr std::uintptr_t cLineSize = 64;
    const auto first = reinterpret_cast<std::uintptr_t>(address);
    for (std::uintptr_t line = first & ~(cLineSize - 1); line < first + numBytes; line += cLineSize)
        __builtin_prefetch(reinterpret_cast<const void*>(line));
}

// The control block that an object shares with its safe pointers. It lives until the object and all of them
// are gone.
struct KZSafePtrLife {
    std::atomic<u32> mReferences{1};
    std::atomic<bool> mIsAlive{true};

    static void Release(KZSafePtrLife* life);
};

// Base class for every object that a safe pointer can refer to.
class KZSafePtrType {
public:
    KZSafePtrType() = default;
    // Copying an object does not affect the pointers to either object.
    KZSafePtrType(const KZSafePtrType&) {}
    KZSafePtrType& operator=(const KZSafePtrType&) { return *this; }
    virtual ~KZSafePtrType() { ReleaseSafePointers(); }

    // Pointer checks of level 3 call this. It asserts if the object is invalid.
    virtual void Validate() const {}
    virtual void OnValidated() const {}

    // Makes every safe pointer to the object null. The destructor also calls this.
    void ReleaseSafePointers();

    // Returns the control block with an added reference, for a new safe pointer.
    KZSafePtrLife* AddSafePointer() const;

private:
    mutable std::atomic<KZSafePtrLife*> mpLife{nullptr}; // created with the first safe pointer
};

template <class T>
class KZSafePtr {
    template <class Derived>
    using IfConvertible = std::enable_if_t<std::is_convertible_v<Derived*, T*>, int>;

public:
    KZSafePtr() = default;
    KZSafePtr(std::nullptr_t) {}
    KZSafePtr(T* target) : mpTarget(target), mpLife(target ? target->AddSafePointer() : nullptr) {}
    // A copy shares the source's control block and never accesses the target, which another thread may be
    // deleting.
    KZSafePtr(const KZSafePtr& other) : mpTarget(other.mpTarget), mpLife(Share(other.mpLife)) {}
    template <class Derived, IfConvertible<Derived> = 0>
    KZSafePtr(const KZSafePtr<Derived>& other) : mpTarget(other.mpTarget), mpLife(Share(other.mpLife)) {}
    KZSafePtr(KZSafePtr&& other) noexcept
        : mpTarget(std::exchange(other.mpTarget, nullptr)), mpLife(std::exchange(other.mpLife, nullptr)) {}
    ~KZSafePtr() {
        if (mpLife)
            KZSafePtrLife::Release(mpLife);
    }

    void Assign(T* target) {
        if (target != Get() || !target)
            KZSafePtr(target).Swap(*this);
    }
    KZSafePtr& operator=(T* target) {
        Assign(target);
        return *this;
    }
    KZSafePtr& operator=(const KZSafePtr& other) {
        KZSafePtr(other).Swap(*this);
        return *this;
    }
    template <class Derived, IfConvertible<Derived> = 0>
    KZSafePtr& operator=(const KZSafePtr<Derived>& other) {
        KZSafePtr(other).Swap(*this);
        return *this;
    }
    KZSafePtr& operator=(KZSafePtr&& other) noexcept {
        KZSafePtr(std::move(other)).Swap(*this);
        return *this;
    }

    T* Get() const { return mpLife && mpLife->mIsAlive.load(std::memory_order_acquire) ? mpTarget : nullptr; }
    operator T*() const { return Get(); }
    T* operator->() const { return Get(); }
    // Starts to load what Get reads, and the first bytes of the target, into the cache.
    void Prefetch(u32 numBytes) const {
        __builtin_prefetch(mpLife);
        KZPrefetch(mpTarget, numBytes);
    }

private:
    template <class>
    friend class KZSafePtr;

    static KZSafePtrLife* Share(KZSafePtrLife* life) {
        if (life)
            life->mReferences.fetch_add(1, std::memory_order_relaxed);
        return life;
    }
    void Swap(KZSafePtr& other) {
        std::swap(mpTarget, other.mpTarget);
        std::swap(mpLife, other.mpLife);
    }

    T* mpTarget = nullptr;
    KZSafePtrLife* mpLife = nullptr;
};
