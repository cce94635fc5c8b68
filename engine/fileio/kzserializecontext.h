#pragma once

// The state of one pass over a stream, used by one thread. It remembers the objects seen so far, so that
// members that share an object still share it after reading. It also lists the objects to notify when the
// pass ends.
//     KZSerializeContext context("Towers/cannon.tower");
//     if (KZSerializeContext::SerializeVersion(&context, &stream, false) &&
//         KZSerializeContext::SerializeObject(&context, &stream, false, &description))
//         context.PostSerialize(false);

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kzstring.h"

class KZSerializable;
class KZStream;
class KZTypedClass;

// Numbers distinct keys 0, 1, 2 and so on in the order in which they are first seen. The first few need no
// allocation.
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
    KZArray<u32> mSlots; // a hash table of indices into mMore plus 1, at most half full
};

class KZSerializeContext {
public:
    KZSerializeContext() = default;
    explicit KZSerializeContext(const KZString& streamName) : mStreamName(streamName) {}

    // Serialises the version word at the start of a file. Reading it also detects whether the writer used the
    // other byte order.
    static bool SerializeVersion(KZSerializeContext* context, KZStream* stream, bool isWriting);

    // Runs the object's PreSerialize, Serialize and PostSerialize. A null object succeeds and stores nothing.
    // The object must not move until the pass has ended.
    static bool SerializeObject(KZSerializeContext* context, KZStream* stream, bool isWriting,
                                KZSerializable* object);

    // Adds the object to those that get OnSerializeComplete when the pass ends.
    void AddCompleted(KZSerializable* object);

    // Ends the pass by calling OnSerializeComplete on every object in order. It stops at the first failure, and then
    // still remembers the objects of the pass.
    bool PostSerialize(bool isWriting);

    // Forgets the objects of the pass.
    void Reset();

    // Destroys the objects that the pass has created, from mObjects[first] on. Call it when a read fails halfway and
    // the objects may have no owner yet.
    void DestroyCreatedObjects(std::size_t first = 0);

    KZTypedClass* mpOwner = nullptr;
    KZString mStreamName;      // used in error messages
    bool mIsUntrusted = false; // bad data then fails the read without an assertion
    bool mSwapBytes = false;
    bool mSkippedBlock = false; // a block with another version or layout was skipped

    // The pointer serialisers use this state. In the stream, a key identifies each object. Writing numbers
    // the objects by their addresses, and reading accepts any keys.
    KZKeyNumbers mKeys;
    struct ReadObject {
        KZTypedClass* mObject = nullptr;
        bool mIsCreated = false; // by this pass, so not one that the member held already
    };
    KZArray<ReadObject> mObjects; // the object that was read for each key
    u32 mPointerDepth = 0;

private:
    KZKeyNumbers mCompleted; // the addresses of the objects to notify at the end
};
