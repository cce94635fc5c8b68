#pragma once

// Base class for the reference-counted objects that the graphics device creates. For example, a texture may
// be held by its asset, a target set and a device context, and is deleted when the last one releases it. A
// new object has one reference, which belongs to its creator.
//     KZRef<KZTexture> texture =
//     KZRef<KZTexture>::Adopt(gpGraphicsDevice->CreateTexture(KZTextureType::Flat));

#include "engine/allocator/kzalloctoplevel.h"
#include "engine/utilities/kzsafeptr.h"

class KZRefCounted : public KZSafePtrType {
public:
    KZ_MEMORY(Graphics);

    // These are thread-safe. The last Release deletes the object on the calling thread.
    void AddRef() { mReferenceCount.fetch_add(1, std::memory_order_relaxed); }
    void Release() {
        if (mReferenceCount.fetch_sub(1, std::memory_order_acq_rel) == 1)
            delete this;
    }

private:
    std::atomic<i32> mReferenceCount{1};
};

// Releases the object that a member points to and sets the member to null.
template <class T>
void KZSafeRelease(T*& member) {
    if (T* object = std::exchange(member, nullptr))
        object->Release();
}

// A smart pointer that holds one reference.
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

    // Takes over a reference that the caller owns, such as the initial one of a new object.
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
