#pragma once

// Pointers that read null once their object is dead, on every thread.
//     class Tower : public KZSafePtrType { ... };
//     KZSafePtr<Tower> target = tower;
//     if (target) target->Fire();
// Objects die in the End Frame job only, so a pointer tested in another job stays good until that job's end.
// A safe pointer costs what a std::weak_ptr costs to copy, and reading it takes no lock.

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

// Shared by an object and all safe pointers to it, and outlives the object as long as one of them does.
struct KZSafePtrLife {
    std::atomic<u32> mReferences{1};
    std::atomic<bool> mIsAlive{true};

    static void Release(KZSafePtrLife* life);
};

// The root of every object that safe pointers may name.
class KZSafePtrType {
public:
    KZSafePtrType() = default;
    // Pointers follow the object, never its value.
    KZSafePtrType(const KZSafePtrType&) {}
    KZSafePtrType& operator=(const KZSafePtrType&) { return *this; }
    virtual ~KZSafePtrType() { ReleaseSafePointers(); }

    // What pointer checks of level 3 ask for: asserts when the object is not in order.
    virtual void Validate() const {}
    virtual void OnValidated() const {}

    // Every safe pointer to the object reads null from now on. The destructor does it too.
    void ReleaseSafePointers();

    // The life mark with one more reference, for a new safe pointer.
    KZSafePtrLife* AddSafePointer() const;

private:
    mutable std::atomic<KZSafePtrLife*> mpLife{nullptr}; // made with the first safe pointer
};

template <class T>
class KZSafePtr {
    template <class Derived>
    using IfConvertible = std::enable_if_t<std::is_convertible_v<Derived*, T*>, int>;

public:
    KZSafePtr() = default;
    KZSafePtr(std::nullptr_t) {}
    KZSafePtr(T* target) : mpTarget(target), mpLife(target ? target->AddSafePointer() : nullptr) {}
    // A copy shares the source's life mark and never touches the target, which may be dying on another thread.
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
