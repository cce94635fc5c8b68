#pragma once

// The stored form of one value, for serialisers written by hand:
//     return KZSerialize(context, stream, isWriting, &mName) &&
//            KZSerialize(context, stream, isWriting, &mCount);
// It serves every type that a record may hold (kzrecord.h). A value that cannot be read stays as it was,
// except that arrays and records keep what they got.

#include "engine/fileio/kzrecord.h"
#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"

bool KZSerializeStored(const KZStoredType& type, KZSerializeContext* context, KZStream* stream,
                       bool isWriting, void* member);

template <class T>
bool KZSerialize(KZSerializeContext* context, KZStream* stream, bool isWriting, T* member) {
    return KZSerializeStored(cKZStoredType<T>, context, stream, isWriting, member);
}

// Gives the target the source's stored members, with owned objects of its own.
bool KZCopySerializable(KZSerializable* source, KZSerializable* target);
