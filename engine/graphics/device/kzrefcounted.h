#pragma once

// The base of everything the graphics device hands out: a texture, say, is held at once by its asset, a
// target set and a device context, and dies with the last of them. A new object has one reference, its
// creator's.
//     KZRef<KZTexture> texture =
//     KZRef<KZTexture>::Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Flat));

#include "engine/allocator/kzalloctoplevel.h"
#include "engine/utilities/kzsafeptr.h"

class KZRefCounted : public KZSafePtrType {
public:
    KZ_MEMORY(Graphics);

    // On any thread. The last release deletes the object on the thread it is called on.
    void AddRef() { mReferenceCount.fetch_add(1, std::memory_order_relaxed); }
    void Release() {
        if (mReferenceCount.fetch_sub(1, std::memory_order_acq_rel) == 1)
            delete this;
    }

private:
    std::atomic<i32> mReferenceCount{1};
};

// Releases what a member points at and clears the member.
template <class T>
void KZSafeRelease(T*& member) {
    if (T* object = std::exchange(member, nullptr))
        object->Release();
}

// Holds one reference.
template <class T>
class KZRef {
public:
    KZRef() = default;
    KZRef(T* object) : mpObject(object) {
        if (mpObject)
            mpObject->AddRef();
    }
    KZRef(const KZRef& other) : KZRef(other.mpObject) {}
    KZRef(KZRef&& other) noexcept : mpObject(std::exchange(other.mpObject, nullptr)) {}
    ~KZRef() { KZSafeRelease(mpObject); }
    KZRef& operator=(KZRef other) noexcept {
        std::swap(mpObject, other.mpObject);
        return *this;
    }

    // Takes over the reference that the caller owns, as that of a new object.
    static KZRef Adopt(T* object) {
        KZRef reference;
        reference.mpObject = object;
        return reference;
    }

    T* Get() const { return mpObject; }
    operator T*() const { return mpObject; }
    T* operator->() const { return mpObject; }

private:
    T* mpObject = nullptr;
};
