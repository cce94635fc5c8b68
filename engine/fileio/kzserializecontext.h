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

class KZSerializeContext {
public:
    KZSerializeContext() = default;
    explicit KZSerializeContext(const KZString& streamName) : mStreamName(streamName) {}

    // The word that opens a file. It also tells whether the writer's byte order was another one.
    static bool SerializeVersion(KZSerializeContext* context, KZStream* stream, bool isWriting);

    // PreSerialize, Serialize and PostSerialize of the object. A null object succeeds and stores nothing.
    static bool SerializeObject(KZSerializeContext* context, KZStream* stream, bool isWriting,
                                KZSerializable* object);

    // Ends the pass: OnSerializeComplete of every object in order, up to the first that fails.
    bool PostSerialize(bool isWriting);

    // Forgets the objects of the pass.
    void Reset();

    KZSerializable* mpOwner = nullptr;
    KZString mStreamName; // for messages
    bool mSwapBytes = false;

    KZHashMap<u64, KZTypedClass*> mObjects;    // by key, when reading
    KZHashMap<const KZTypedClass*, u64> mKeys; // when writing
    KZArray<KZSerializable*> mCompleted;
    u32 mPointerDepth = 0;
};
