#include "engine/fileio/kzserializecontext.h"

#include "engine/fileio/kzserialize.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <random>

namespace {

// Keys come from files and peers. The seed is secret, so nobody can choose keys that all share one slot.
u64 HashKey(u64 key) {
    static const u64 seed = u64{std::random_device()()} << 32 | std::random_device()();
    key ^= seed;
    key = (key ^ key >> 30) * 0xBF58476D1CE4E5B9ull;
    key = (key ^ key >> 27) * 0x94D049BB133111EBull;
    return key ^ key >> 31;
}

} // namespace

u32 KZKeyNumbers::GetNumber(u64 key, bool* isNew) {
    for (u32 i = 0; i < mNumFew; ++i) {
        if (mFew[i] == key) {
            *isNew = false;
            return i;
        }
    }
    if (mNumFew < cFew) {
        mFew[mNumFew] = key;
        *isNew = true;
        return mNumFew++;
    }

    const auto findSlot = [this](u64 wanted) {
        const u64 mask = mSlots.size() - 1;
        u64 slot = HashKey(wanted) & mask;
        while (mSlots[slot] && mMore[mSlots[slot] - 1] != wanted)
            slot = (slot + 1) & mask;
        return slot;
    };
    if (mMore.size() * 2 >= mSlots.size()) {
        mSlots.assign(std::max<std::size_t>(mSlots.size() * 2, 64), 0);
        for (u32 i = 0; i < mMore.size(); ++i)
            mSlots[findSlot(mMore[i])] = i + 1;
    }
    u32& slot = mSlots[findSlot(key)];
    *isNew = slot == 0;
    if (*isNew) {
        mMore.push_back(key);
        slot = static_cast<u32>(mMore.size());
    }
    return cFew + slot - 1;
}

void KZKeyNumbers::Clear() {
    mNumFew = 0;
    mMore.clear();
    mSlots.clear();
}

bool KZSerializeContext::SerializeVersion(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    constexpr u32 cVersion = 1;
    u32 version = cVersion;
    if (!KZSerialize(context, stream, isWriting, &version))
        return false;
    if (version > 0xFFFF) {
        KZLogPrintf(KZLogCategory::FileIO, KZLogLevel::Warning,
                    "WARNING: Swapping bytes while serializing in file!");
        context->mSwapBytes = true;
        version = __builtin_bswap32(version);
    }
    if (version == cVersion)
        return true;
    const KZString text = KZFormat("Stream version was %d but we expect the version to be %d in %s!!!",
                                   version, cVersion, context->mStreamName.GetUtf8Ptr());
    KZ_FAIL("%s", text.GetUtf8Ptr());
    KZLogPrintf(KZLogCategory::FileIO, KZLogLevel::Error, "ERROR: %s", text.GetUtf8Ptr());
    return false;
}

bool KZSerializeContext::SerializeObject(KZSerializeContext* context, KZStream* stream, bool isWriting,
                                         KZSerializable* object) {
    if (!KZ_ASSERT(context, "pContext must be set to a valid context!"))
        return false;
    if (!object)
        return true;
    const char* name = context->mStreamName.GetUtf8Ptr();
    bool ok = object->PreSerialize(context, isWriting);
    KZ_ASSERT(ok || context->mIsUntrusted, "An object failed to PreSerialize! \"%s\"", name);
    ok = ok && object->Serialize(context, stream, isWriting);
    KZ_ASSERT(ok || context->mIsUntrusted, "An object failed to Serialize! \"%s\"", name);
    ok = ok && object->PostSerialize(context, isWriting);
    KZ_ASSERT(ok || context->mIsUntrusted, "An object failed to PostSerialize! \"%s\"", name);
    if (ok)
        context->AddCompleted(object);
    return ok;
}

void KZSerializeContext::AddCompleted(KZSerializable* object) {
    bool isNew;
    mCompleted.GetNumber(reinterpret_cast<u64>(object), &isNew);
}

bool KZSerializeContext::PostSerialize(bool isWriting) {
    bool ok = true;
    for (u32 i = 0; ok && i < mCompleted.GetCount(); ++i)
        ok = reinterpret_cast<KZSerializable*>(mCompleted.GetKey(i))->OnSerializeComplete(this, isWriting);
    if (ok)
        Reset();
    return ok;
}

void KZSerializeContext::DestroyCreatedObjects(std::size_t first) {
    for (std::size_t i = first; i < mObjects.size(); ++i) {
        if (mObjects[i].mIsCreated)
            DestroySerializableObject(mObjects[i].mObject);
    }
}

void KZSerializeContext::Reset() {
    mKeys.Clear();
    mObjects.clear();
    mCompleted.Clear();
    mSkippedBlock = false;
}
