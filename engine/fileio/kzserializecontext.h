#pragma once

// One pass over a stream, used by one thread: remembers the objects already met, so that two members that
// share an object share it again after reading, and the objects to tell when the pass is over.
//     KZSerializeContext context("Towers/cannon.tower");
//     if (KZSerializeContext::SerializeVersion(&context, &stream, false) &&
//         KZSerializeContext::SerializeObject(&context, &stream, false, &description))
//         context.PostSerialize(false);

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kzstring.h"

class KZSerializable;
class KZStream;
class KZTypedClass;

// Numbers different keys 0, 1, 2 in the order of their first sight. The first few cost no memory.
class KZKeyNumbers {
public:
    u32 GetNumber(u64 key, bool* isNew);
    u32 GetCount() const { return mNumFew + static_cast<u32>(mMore.size()); }
    u64 GetKey(u32 number) const { return number < cFew ? mFew[number] : mMore[number - cFew]; }
    void Clear();

private:
    static constexpr u32 cFew = 8;

    u64 mFew[cFew];
    u32 mNumFew = 0;
    KZArray<u64> mMore;
    KZArray<u32> mSlots; // a hash table of the places in mMore + 1, at most half full
};

class KZSerializeContext {
public:
    KZSerializeContext() = default;
    explicit KZSerializeContext(const KZString& streamName) : mStreamName(streamName) {}

    // The word that opens a file. It also tells whether the writer's byte order was another one.
    static bool SerializeVersion(KZSerializeContext* context, KZStream* stream, bool isWriting);

    // PreSerialize, Serialize and PostSerialize of the object. A null object succeeds and stores nothing. The
    // object must stay where it is until the pass is over.
    static bool SerializeObject(KZSerializeContext* context, KZStream* stream, bool isWriting,
                                KZSerializable* object);

    // Adds the object to those that get OnSerializeComplete when the pass ends.
    void AddCompleted(KZSerializable* object);

    // Ends the pass: OnSerializeComplete of every object in order, up to the first that fails.
    bool PostSerialize(bool isWriting);

    // Forgets the objects of the pass.
    void Reset();

    KZTypedClass* mpOwner = nullptr;
    KZString mStreamName;      // for messages
    bool mIsUntrusted = false; // from a stranger: bad data fails the read without an assertion
    bool mSwapBytes = false;
    bool mSkippedBlock = false; // of another version or layout

    // The state of the pass, for the serialisers of pointers. Keys stand for objects in the stream: the
    // objects' addresses number them when writing, and reading accepts any.
    KZKeyNumbers mKeys;
    KZArray<KZTypedClass*> mObjects; // what was read under each key
    u32 mPointerDepth = 0;

private:
    KZKeyNumbers mCompleted; // addresses of the objects to tell at the end
};
