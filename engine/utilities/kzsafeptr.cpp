/*
 * Manages the control block that outlives its object. The object holds the first reference and
 * each safe pointer adds one; the object marks the block dead before releasing its own, and
 * whoever drops the last reference deletes it.
 */
#include "engine/utilities/kzsafeptr.h"

void KZSafePtrLife::Release(KZSafePtrLife* life) {
    if (life->mReferences.fetch_sub(1, std::memory_order_acq_rel) == 1)
        delete life;
}

KZSafePtrLife* KZSafePtrType::AddSafePointer() const {
    KZSafePtrLife* life = mpLife.load(std::memory_order_acquire);
    if (!life) {
        KZSafePtrLife* created = new KZSafePtrLife;
        // On failure the exchange loads the other thread's block into life, so both threads share
        // it.
        if (mpLife.compare_exchange_strong(life, created, std::memory_order_acq_rel))
            life = created;
        else
            delete created; // another thread was first
    }
    life->mReferences.fetch_add(1, std::memory_order_relaxed);
    return life;
}

void KZSafePtrType::ReleaseSafePointers() {
    if (KZSafePtrLife* life = mpLife.exchange(nullptr, std::memory_order_acq_rel)) {
        life->mIsAlive.store(false, std::memory_order_release);
        KZSafePtrLife::Release(life);
    }
}
