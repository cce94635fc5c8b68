/*
 * Saves and loads objects by walking tables that give the form and offset of their members. A
 * record with a layout hash becomes a block of version, size, hash, own members and then its
 * base's block, so a reader can step over a block that does not match. A record whose hash is 0
 * has only a version before its members. SerializeMember and the functions for arrays, pointers
 * and nested records call each other recursively. They share the context, which numbers objects so
 * that a body is stored once, and which holds the byte order, the nesting depth and whether the
 * source is untrusted.
 */
#include "engine/fileio/kzrecord.h"

#include "engine/fileio/kzobjectfilter.h"
#include "engine/fileio/kzserialize.h"
#include "engine/math/kzcolor.h"
#include "engine/math/kzparticlevalue.h"
#include "engine/math/kzrect.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

// A block starts with two 4-byte numbers: version and size together, then the layout hash. The
// stored size includes them, so no valid block is smaller.
constexpr u32 cHeaderSize = 8;
// The size shares its number with the version, which takes the top 8 bits. This is both the
// largest size and the mask that extracts it.
constexpr u32 cMaxBlockSize = 0xFFFFFF;
// Each nested object uses more of the call stack, so a limit is needed to stop a long chain in a
// file from exhausting it.
constexpr u32 cMaxPointerDepth = 16384;

// The most memory that an array's elements may take for each byte that is left in the stream.
constexpr u64 cMaxGrowth = 64;
// A flat allowance on top of cMaxGrowth, so that a few large elements near the end of a stream
// still pass. With 10 bytes left, the elements may take 10 * 64 + 65536 = 66176 bytes.
constexpr u64 cFreeGrowth = 64 * 1024;

// No larger number is accepted from another player, so that distances between points remain finite.
constexpr f64 cLargestUntrustedNumber = 1e15;

constexpr u32 cMessageTarget = KZClassTable::cRows[KZClassTable::Find("KZMessageTarget")].mTypeHash;

// Declared early because arrays lead back to it: SerializeMember calls SerializeCompound, which
// calls SerializeArray, which calls SerializeMember for each element.
bool SerializeMember(const KZStoredType& type, KZSerializeContext* context, KZStream* stream, bool isWriting,
                     void* member);
bool ReadObjects(const KZStoredType& type, KZSerializeContext* context, KZStream* stream, void* array,
                 u32 count);

// Records use single inheritance, so a record and its bases start at the same address.
void* GetAddress(KZSerializable* record, const KZMember& member) {
    return reinterpret_cast<u8*>(record) + member.mOffset;
}

// Swaps number by number. Reversing the 12 bytes of a KZVector3 in one go would also exchange its
// first and last components.
[[gnu::noinline]] bool SerializeSwapped(KZStream* stream, bool isWriting, void* numbers, u32 size,
                                        u32 count) {
    for (u32 i = 0; i < count; ++i) {
        if (!stream->SerializeBytes(static_cast<u8*>(numbers) + i * size, size, isWriting, true))
            return false;
    }
    return true;
}

// Serialises Count consecutive numbers of Size bytes each.
template <u32 Size, u32 Count = 1>
[[gnu::always_inline]] inline bool SerializeNumbers(KZSerializeContext* context, KZStream* stream,
                                                    bool isWriting, void* numbers) {
    if (context->mSwapBytes)
        return SerializeSwapped(stream, isWriting, numbers, Size, Count);
    // Without swapping, consecutive numbers have the same bytes in memory and in the stream, so
    // one call moves them all.
    return isWriting ? stream->Write(numbers, Size * Count) : stream->Read(numbers, Size * Count);
}

// Checks the numbers only when reading from an untrusted source. They go into a temporary array
// first, so a refused value leaves the member as it was.
template <class Number, u32 Count = 1>
[[gnu::always_inline]] inline bool SerializeFloats(KZSerializeContext* context, KZStream* stream,
                                                   bool isWriting, void* numbers) {
    if (isWriting || !context->mIsUntrusted) [[likely]]
        return SerializeNumbers<sizeof(Number), Count>(context, stream, isWriting, numbers);
    std::array<Number, Count> values;
    // NaN fails this test as well as infinity, because any comparison with NaN is false.
    const auto isAcceptable = [](Number value) { return std::abs(value) <= cLargestUntrustedNumber; };
    if (!SerializeNumbers<sizeof(Number), Count>(context, stream, false, values.data()) ||
        !std::ranges::all_of(values, isAcceptable))
        return false;
    std::ranges::copy(values, static_cast<Number*>(numbers));
    return true;
}

// Goes through a u8 because a stream may hold any byte, while a bool may only hold 0 or 1. A
// stored 5 becomes true.
bool SerializeBool(KZStream* stream, bool isWriting, bool* member) {
    u8 value = *member;
    if (!(isWriting ? stream->Write(&value, 1) : stream->Read(&value, 1)))
        return false;
    *member = value != 0;
    return true;
}

// Returns the smallest number of bytes that a value can take in a stream.
u32 GetLeastSize(const KZStoredType& type) {
    // SerializeArray divides by the result, so it must never be 0. A pointer counts as 8 because a
    // null one is stored as its key alone, and an empty array is stored as its 4-byte count.
    switch (type.mForm) {
        case KZStoredForm::Vector2:
        case KZStoredForm::Pointer:
        case KZStoredForm::SafePointer:
            return 8;
        case KZStoredForm::Vector3:
            return 12;
        default:
            return type.mForm <= KZStoredForm::F64 ? type.mSize : 4;
    }
}

// Collects the objects that the values own and sets the pointers to null.
void TakeObjects(const KZStoredType& type, void* values, u32 count, KZArray<KZTypedClass*>* objects) {
    // Depends on the order of KZStoredForm: forms that can lead to objects must come at or after
    // Record, or their objects are passed over here.
    if (type.mForm < KZStoredForm::Record)
        return;
    for (u32 i = 0; i < count; ++i) {
        void* value = static_cast<u8*>(values) + u64{i} * type.mSize;
        if (type.mForm == KZStoredForm::Record) {
            static_cast<KZSerializable*>(value)->DestroyOwnedObjects();
        } else if (type.mForm == KZStoredForm::Array) {
            TakeObjects(*type.mElement, type.mGetElements(value), type.mGetCount(value), objects);
        } else if (KZTypedClass* object = type.mGetObject(value)) {
            // A SafePointer does not own its object, so it is cleared but the object is not
            // collected for deletion.
            if (type.mForm != KZStoredForm::SafePointer)
                objects->push_back(object);
            type.mSetObject(value, nullptr);
        }
    }
}

// Objects may refer to each other, and two members may share one object. All pointers to them are therefore
// cleared before any is deleted.
void DestroyObjects(const KZArray<KZTypedClass*>& objects) {
    // Serves as a set. A repeated address gets the number it already has, so the list A, B, A
    // leaves two keys and A is deleted once.
    KZKeyNumbers once;
    bool isNew;
    for (KZTypedClass* object : objects) {
        object->ReleaseSafePointers();
        once.GetNumber(reinterpret_cast<u64>(object), &isNew);
    }
    for (u32 i = 0; i < once.GetCount(); ++i)
        DestroySerializableObject(reinterpret_cast<KZTypedClass*>(once.GetKey(i)));
}

// Returns true if a pointer to the declared class may hold an object of the given class. A plain
// KZSerializable pointer accepts only data classes, so that files and peers cannot use it to create managers
// or game objects.
bool MayHold(u32 declared, u32 typeHash) {
    // This applies only to a member declared as exactly KZSerializable. A pointer declared as a
    // class derived from KZMessageTarget can still hold such objects.
    if (declared == KZSerializable::cTypeHash && KZClassTypes::IsDerivedFrom(typeHash, cMessageTarget))
        return false;
    // A declared class of 0 accepts nothing.
    return declared != 0 && KZClassTypes::IsDerivedFrom(typeHash, declared);
}

// Stores the count and then the elements. When reading, the count is checked before anything is
// resized, and arrays of owning pointers go to ReadObjects, which has to deal with the objects
// already there.
bool SerializeArray(const KZStoredType& type, KZSerializeContext* context, KZStream* stream, bool isWriting,
                    void* member) {
    const KZStoredType& element = *type.mElement;
    u32 count = type.mGetCount(member);
    if (!SerializeNumbers<4>(context, stream, isWriting, &count))
        return false;
    if (!isWriting) {
        // A false count must not cause a large allocation. Reject more elements than the stream can hold, and
        // elements that take far more memory than the remaining bytes.
        const u64 bytesLeft = stream->GetBytesLeft();
        // With 100 bytes left and elements of at least 12 bytes, 100 / 12 = 8, so a count of 9 is
        // refused. The second test catches elements that are small in the stream but large in
        // memory.
        if (count > bytesLeft / GetLeastSize(element) ||
            u64{count} * element.mSize > bytesLeft * cMaxGrowth + cFreeGrowth) {
            KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                        "An array of %u elements does not fit into %s.", count,
                        context->mStreamName.GetUtf8Ptr());
            return false;
        }
        if (element.mForm == KZStoredForm::Pointer)
            return ReadObjects(type, context, stream, member, count);
        // An array that keeps its surplus is never shortened. If it has 8 elements and the stream
        // has 5, the first 5 are read and the last 3 keep their values.
        if (!type.mKeepsSurplus || count > type.mGetCount(member))
            type.mResize(member, count);
    }
    // Fetched after the resize, which may move the elements.
    u8* elements = static_cast<u8*>(type.mGetElements(member));
    for (u32 i = 0; i < count; ++i) {
        // The index is widened first, because a product of two 32-bit numbers could wrap for a
        // large array.
        if (!SerializeMember(element, context, stream, isWriting, elements + u64{i} * element.mSize))
            return false;
    }
    return true;
}

// Serialises a nested stream, which is stored as the bytes written to it so far.
bool SerializeStreamBody(KZSerializeContext* context, KZStream* stream, bool isWriting, KZStream* body) {
    // When reading, this value is replaced by the stored size.
    u32 size = static_cast<u32>(body->GetPosition());
    if (!SerializeNumbers<4>(context, stream, isWriting, &size))
        return false;
    if (isWriting)
        return stream->Write(body->GetBuffer(), size);
    // The old buffer goes first, so a stored size of 0 leaves the nested stream without its
    // earlier content.
    body->FreeBuffer();
    if (size == 0)
        return true;
    // The size is compared with the remaining bytes before the allocation, so a false size cannot
    // claim a large buffer. The content is then copied unchanged, even if the context swaps the
    // bytes of numbers.
    if (size > stream->GetBytesLeft() || !body->AllocateBuffer(size)) {
        KZLogPrintf(KZLogCategory::FileIO, KZLogLevel::Error,
                    "KZStream: Failed to allocate for serialization a buffer of size %d", size);
        return false;
    }
    return stream->Read(body->GetBuffer(), size);
}

bool SerializeObjectBody(KZSerializeContext* context, KZStream* stream, bool isWriting,
                         KZTypedClass* object) {
    // Streams are handled before the cast below, which treats the object as a KZSerializable. They
    // also cannot nest further, so they need no depth check.
    if (object->IsA(KZStream::cTypeHash))
        return SerializeStreamBody(context, stream, isWriting, static_cast<KZStream*>(object));
    if (context->mPointerDepth >= cMaxPointerDepth) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error, "Objects are nested too deeply in %s.",
                    context->mStreamName.GetUtf8Ptr());
        return false;
    }
    // Counts nesting, not objects: a thousand objects side by side add one level, while a chain of
    // a thousand adds a thousand. The result is kept in a variable so that the depth is restored
    // after a failure too.
    ++context->mPointerDepth;
    const bool ok =
        KZSerializeContext::SerializeObject(context, stream, isWriting, static_cast<KZSerializable*>(object));
    --context->mPointerDepth;
    return ok;
}

// Writes a key, and on the first meeting also the class and the body. If the first two members
// point to the same object, the first stores key 1, the type hash and the body, and the second
// stores only key 1.
bool WritePointer(const KZStoredType& type, KZSerializeContext* context, KZStream* stream,
                  const void* member) {
    KZTypedClass* object = type.mGetObject(member);
    bool isNew = false;
    // Key 0 means null, so the numbers, which start at 0, are shifted by one. The number is
    // assigned before the body is written, so an object that points back to itself stores only its
    // key there and the recursion ends.
    u64 key = object ? context->mKeys.GetNumber(reinterpret_cast<u64>(object), &isNew) + u64{1} : 0;
    if (!SerializeNumbers<8>(context, stream, true, &key))
        return false;
    if (!isNew)
        return true;
    u32 typeHash = object->GetTypeHash();
    return SerializeNumbers<4>(context, stream, true, &typeHash) &&
           SerializeObjectBody(context, stream, true, object);
}

// Finds objects that were read in place as well as newly created ones, since ReadPointer records
// both. The search is linear in the number of objects read so far.
bool HasRead(const KZSerializeContext& context, const KZTypedClass* object) {
    return std::ranges::any_of(context.mObjects,
                               [object](const auto& read) { return read.mObject == object; });
}

// An empty member takes over the previous object, if there is one and it is of the right class.
bool ReadPointer(const KZStoredType& type, KZSerializeContext* context, KZStream* stream, void* member,
                 KZTypedClass* previous = nullptr) {
    u64 key;
    if (!SerializeNumbers<8>(context, stream, false, &key))
        return false;
    if (key == 0) {
        type.mSetObject(member, nullptr);
        return true;
    }

    const char* name = context->mStreamName.GetUtf8Ptr();
    bool isNew;
    // Stored keys serve only as identities and are numbered again by first appearance, so the keys
    // 7, 3, 7 give the numbers 0, 1, 0. These index mObjects.
    const u32 number = context->mKeys.GetNumber(key, &isNew);
    if (!isNew) {
        KZTypedClass* known = context->mObjects[number].mObject;
        // A shared object was created for the first pointer's class, so it must be checked against
        // this one's. On a mismatch the member becomes null and the read fails.
        const bool fits = known && known->IsA(type.mClass);
        type.mSetObject(member, fits ? known : nullptr);
        KZ_ASSERT(fits || context->mIsUntrusted,
                  "Serialized object did not survive the cast to it's presumed type ( from %s. )", name);
        return fits;
    }
    // Adds the entry as soon as the number is given out. Objects nested in the body add their own
    // entries, and a later addition would put the indices out of step with the numbers.
    context->mObjects.emplace_back();

    u32 typeHash;
    if (!SerializeNumbers<4>(context, stream, false, &typeHash))
        return false;
    // An object that the member already holds is read in place, so other pointers to it stay
    // valid.
    KZTypedClass* object = type.mGetObject(member);
    // The previous object must have exactly the stored class. It must also not have been read
    // already, or two different stored objects would be loaded into the same one.
    if (!object && previous && previous->GetTypeHash() == typeHash && !HasRead(*context, previous)) {
        object = previous;
        type.mSetObject(member, object);
    }
    const bool isCreated = !object;
    if (object) {
        KZ_ASSERT(object->GetTypeHash() == typeHash,
                  "Tried to serialize an object of a different type into a pointer ( from %s. )", name);
    } else {
        // The cast gives null for a missing owner or one that is not a KZObjectFilter, and then
        // only MayHold decides. A filter can narrow what MayHold permits but cannot extend it.
        const auto* filter = dynamic_cast<const KZObjectFilter*>(context->mpOwner);
        const bool isAllowed = MayHold(type.mClass, typeHash) && (!filter || filter->MayCreate(typeHash));
        object = isAllowed ? CreateSerializableByTypeHash(typeHash) : nullptr;
        KZ_ASSERT(object || context->mIsUntrusted,
                  "Failed to create a serialized type class from %s ( type %d )", name, typeHash);
        if (!object)
            return false;
        // Set before the body is read, so that the new object already has an owner if the body
        // fails.
        type.mSetObject(member, object);
    }
    // Recorded before the body is read, because the body may contain pointers back to this object.
    // The flag tells created objects from those read in place.
    context->mObjects[number] = {object, isCreated};
    return SerializeObjectBody(context, stream, false, object);
}

// Objects that stay in the array are read in place, so that pointers to them survive when content is reloaded while
// the game runs. This is not inlined, because the functions around it call each other once for each block of a road,
// and all need room on the stack.
[[gnu::noinline]] bool ReadObjects(const KZStoredType& type, KZSerializeContext* context, KZStream* stream,
                                   void* array, u32 count) {
    const KZStoredType& element = *type.mElement;
    const auto getSlot = [&](u32 i) {
        return static_cast<u8*>(type.mGetElements(array)) + u64{i} * element.mSize;
    };
    // Long enough for both the old and the new count. If an array grows from 2 to 5 objects, slots
    // 2 to 4 get a null previous object, and ReadPointer creates theirs.
    KZArray<KZTypedClass*> previous(std::max(type.mGetCount(array), count));
    for (u32 i = 0; i < type.mGetCount(array); ++i) {
        previous[i] = element.mGetObject(getSlot(i));
        // ReadPointer compares the class of a previous object only if the slot is empty. An object
        // left in its slot would be used whatever its class.
        element.mSetObject(getSlot(i), nullptr);
    }
    type.mResize(array, count);
    bool ok = true;
    for (u32 i = 0; ok && i < count; ++i)
        ok = ReadPointer(element, context, stream, getSlot(i), previous[i]);
    // Whatever was not read again is deleted, so an array that shrinks from A, B to A loses B. An
    // old object that was read through some other pointer is kept. This also runs after a failure.
    std::erase_if(previous, [&](const KZTypedClass* object) { return !object || HasRead(*context, object); });
    DestroyObjects(previous);
    return ok;
}

// Handles the forms that can lead to further values. Only pointers need separate functions for the
// two directions, because the writer gives out keys and the reader has to find or create the
// objects. A form that is not listed fails the whole operation.
[[gnu::noinline]] bool SerializeCompound(const KZStoredType& type, KZSerializeContext* context,
                                         KZStream* stream, bool isWriting, void* member) {
    switch (type.mForm) {
        case KZStoredForm::ParticleValue:
            return static_cast<KZParticleValue*>(member)->Serialize(context, stream, isWriting);
        case KZStoredForm::Record:
            return KZSerializeContext::SerializeObject(context, stream, isWriting,
                                                       static_cast<KZSerializable*>(member));
        case KZStoredForm::Pointer:
        case KZStoredForm::SafePointer:
            return isWriting ? WritePointer(type, context, stream, member)
                             : ReadPointer(type, context, stream, member);
        case KZStoredForm::Array:
            return SerializeArray(type, context, stream, isWriting, member);
        default:
            return false;
    }
}

// Chooses by form alone. Signed and unsigned numbers of one size share a path because only their
// bytes matter. Only floating-point forms get the range check for untrusted sources, so integers
// arrive unchecked.
bool SerializeMember(const KZStoredType& type, KZSerializeContext* context, KZStream* stream, bool isWriting,
                     void* member) {
    switch (type.mForm) {
        case KZStoredForm::Bool:
            return SerializeBool(stream, isWriting, static_cast<bool*>(member));
        case KZStoredForm::U8:
        case KZStoredForm::I8:
            return SerializeNumbers<1>(context, stream, isWriting, member);
        case KZStoredForm::U16:
        case KZStoredForm::I16:
            return SerializeNumbers<2>(context, stream, isWriting, member);
        case KZStoredForm::U32:
        case KZStoredForm::I32:
            return SerializeNumbers<4>(context, stream, isWriting, member);
        case KZStoredForm::F32:
            return SerializeFloats<f32>(context, stream, isWriting, member);
        case KZStoredForm::U64:
            return SerializeNumbers<8>(context, stream, isWriting, member);
        case KZStoredForm::F64:
            return SerializeFloats<f64>(context, stream, isWriting, member);
        case KZStoredForm::Vector2:
            return SerializeFloats<f32, 2>(context, stream, isWriting, member);
        case KZStoredForm::Vector3:
            return SerializeFloats<f32, 3>(context, stream, isWriting, member);
        case KZStoredForm::Vector3Int:
            return SerializeNumbers<4, 3>(context, stream, isWriting, member);
        case KZStoredForm::Color:
            return SerializeFloats<f32, 4>(context, stream, isWriting, member);
        case KZStoredForm::RectInt:
            // Stored as two 8-byte numbers, so a swapped stream reverses each half as a unit.
            // Using four 4-byte numbers instead would change the format of swapped streams.
            return SerializeNumbers<8, 2>(context, stream, isWriting, member);
        case KZStoredForm::String:
            return static_cast<KZString*>(member)->Serialize(stream, isWriting, context->mSwapBytes);
        default:
            return SerializeCompound(type, context, stream, isWriting, member);
    }
}
// Reports a block whose version or layout does not match the record. The caller continues after the block.
void SkipBlock(const char* what, const KZRecordType& type, KZSerializeContext* context, u32 got,
               u32 expected) {
    // ReadBlock can still succeed after a skip, so this flag is how the context shows that some
    // members were not loaded.
    context->mSkippedBlock = true;
    KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                "Invalid %s when loading %s from %s (got %d but expected %d.) Skipping load of this block.",
                what, type.mName, context->mStreamName.GetUtf8Ptr(), got, expected);
}

bool WriteBlock(const KZRecordType& type, KZSerializeContext* context, KZStream* stream,
                KZSerializable* record);
bool ReadBlock(const KZRecordType& type, KZSerializeContext* context, KZStream* stream,
               KZSerializable* record);

// Serialises the record's own members, followed by the block of its base.
bool SerializeMembers(const KZRecordType& type, KZSerializeContext* context, KZStream* stream, bool isWriting,
                      KZSerializable* record) {
    for (const KZMember& member : type) {
        if (!SerializeMember(*member.mType, context, stream, isWriting, GetAddress(record, member)))
            return false;
    }
    const KZRecordType* base = type.mGetBase();
    // The base's block lies inside this one and counts towards its size. Skipping a derived block
    // therefore skips the members of its bases too.
    return !base || (isWriting ? WriteBlock : ReadBlock)(*base, context, stream, record);
}

// The size is known only after the members are written, so the header is written twice, first with
// the version alone. Version 3 with 20 bytes gives 0x03000000 and finally 0x03000014. Versions
// must stay below 256, because the shift drops higher bits and ReadBlock would then see a
// mismatch.
bool WriteBlock(const KZRecordType& type, KZSerializeContext* context, KZStream* stream,
                KZSerializable* record) {
    const u64 start = stream->GetPosition();
    u32 header = type.mVersion << 24;
    u32 layoutHash = type.mLayoutHash;
    if (!SerializeNumbers<4>(context, stream, true, &header) ||
        !SerializeNumbers<4>(context, stream, true, &layoutHash) ||
        !SerializeMembers(type, context, stream, true, record))
        return false;

    const u64 end = stream->GetPosition();
    const u64 size = end - start;
    // A larger size would spill into the version bits.
    if (!KZ_ASSERT(size <= cMaxBlockSize, "Block size (%d) exceeds 24 bits!", static_cast<u32>(size)))
        return false;
    header |= static_cast<u32>(size);
    // Returns to the end, so that whatever is written next follows the block instead of
    // overwriting it.
    return stream->SetPosition(start) && SerializeNumbers<4>(context, stream, true, &header) &&
           stream->SetPosition(end);
}

// Loads a block if its version and hash match, and otherwise leaves those members as they are.
// Only an unreadable header, an impossible size or a failed member makes the read fail; a mismatch
// does not.
bool ReadBlock(const KZRecordType& type, KZSerializeContext* context, KZStream* stream,
               KZSerializable* record) {
    const u64 start = stream->GetPosition();
    u32 header, layoutHash;
    if (!SerializeNumbers<4>(context, stream, false, &header) ||
        !SerializeNumbers<4>(context, stream, false, &layoutHash))
        return false;
    const u32 version = header >> 24;
    const u32 size = header & cMaxBlockSize;
    // 64 bits wide, so that adding the size cannot wrap and slip past the check against the
    // stream's size.
    const u64 end = start + size;
    if (size < cHeaderSize || end > stream->GetSize()) {
        KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                    "A block of %s in %s has the impossible size %u.", type.mName,
                    context->mStreamName.GetUtf8Ptr(), size);
        return false;
    }
    bool ok = true;
    if (version != type.mVersion) {
        SkipBlock("version", type, context, version, type.mVersion);
    } else if (layoutHash != type.mLayoutHash) {
        SkipBlock("hash", type, context, layoutHash, type.mLayoutHash);
    } else {
        ok = SerializeMembers(type, context, stream, false, record);
        if (stream->GetPosition() != end) {
            KZLogPrintf(KZLogCategory::AssetLoading, KZLogLevel::Error,
                        "Stream synchronization error loading %s from %s.)", type.mName,
                        context->mStreamName.GetUtf8Ptr());
            // Stopping early is only logged, while reading past the end is a failure, because
            // bytes of the following data were taken as members. For a block from 100 to 140,
            // stopping at 132 continues at 140, but stopping at 144 fails.
            ok = ok && stream->GetPosition() < end;
        }
    }
    // The position is moved first, so the stream stands behind the block even if a member failed.
    return stream->SetPosition(end) && ok;
}

// Stores a version and the record's own members, without size, hash or base.
bool SerializePlain(const KZRecordType& type, KZSerializeContext* context, KZStream* stream, bool isWriting,
                    KZSerializable* record) {
    u32 version = type.mVersion;
    if (!SerializeNumbers<4>(context, stream, isWriting, &version))
        return false;
    // Nothing more is read for an unknown version, and the members keep their values. The stream
    // stays just behind the version, since there is no size to skip by.
    if (version == 0 || version > type.mVersion)
        return true;
    // Each version must add exactly one member, at the end of the table. With 10 members at
    // version 4, a stream of version 2 holds 10 - (4 - 2) = 8, and the last two keep their values.
    const u32 numMembers = type.mNumMembers - (type.mVersion - version);
    for (u32 i = 0; i < numMembers; ++i) {
        const KZMember& member = type.mMembers[i];
        if (!SerializeMember(*member.mType, context, stream, isWriting, GetAddress(record, member)))
            return false;
    }
    return true;
}

} // namespace

const KZMember* KZRecordType::Find(std::string_view name) const {
    const u32 hash = KZHashName(name);
    for (const KZMember& member : *this) {
        // The hash rules out most names cheaply, and the text comparison settles collisions. Only
        // this type's own members are searched, so callers walk the bases themselves.
        if (member.mNameHash == hash && name == member.mName)
            return &member;
    }
    return nullptr;
}

bool KZSerializeStored(const KZStoredType& type, KZSerializeContext* context, KZStream* stream,
                       bool isWriting, void* member) {
    const bool isNumber = type.mForm <= KZStoredForm::F64;
    // A null member counts as success and moves no bytes, but a missing context fails even then.
    return KZ_ASSERT(
               context, "%s",
               isNumber ? "You must pass in a valid context!" : "pContext must be set to a valid context!") &&
           (!member || SerializeMember(type, context, stream, isWriting, member));
}

bool KZSerializable::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    const KZRecordType* type = GetRecordType();
    if (!type)
        return true;
    if (!KZ_ASSERT(context, "You must pass in a valid context!"))
        return false;
    // A layout hash of 0 selects the plain format. Giving such a type a hash would make its
    // existing data unreadable.
    if (type->mLayoutHash == 0)
        return SerializePlain(*type, context, stream, isWriting, this);
    return (isWriting ? WriteBlock : ReadBlock)(*type, context, stream, this);
}

// Collects from the record and its bases into one list before deleting, so an object shared
// between a base's member and a derived one is deleted once. The pointers are null afterwards, so
// a second call finds nothing to delete.
void KZSerializable::DestroyOwnedObjects() {
    KZArray<KZTypedClass*> objects;
    for (const KZRecordType* type = GetRecordType(); type; type = type->mGetBase()) {
        for (const KZMember& member : *type)
            TakeObjects(*member.mType, GetAddress(this, member), 1, &objects);
    }
    DestroyObjects(objects);
}

// Serialises the part of a member that the rest of a dotted name selects.
static bool SerializePart(const KZStoredType& type, KZSerializeContext* context, const KZString& name,
                          KZStream* stream, bool isWriting, void* member) {
    const char* component = name.GetUtf8Ptr();
    switch (type.mForm) {
        case KZStoredForm::Vector2:
            return static_cast<KZVector2*>(member)->SerializeMember(context, component, stream, isWriting);
        case KZStoredForm::Vector3:
            return static_cast<KZVector3*>(member)->SerializeMember(context, component, stream, isWriting);
        case KZStoredForm::Vector3Int:
            return static_cast<KZVector3Int<i32>*>(member)->SerializeMember(context, component, stream,
                                                                            isWriting);
        case KZStoredForm::Color:
            return static_cast<KZColor*>(member)->SerializeMember(context, component, stream, isWriting);
        case KZStoredForm::ParticleValue:
            return KZ_FAIL("Not yet implemented!");
        case KZStoredForm::Record:
            return static_cast<KZSerializable*>(member)->SerializeMemberByName(context, name, stream,
                                                                               isWriting);
        case KZStoredForm::Pointer:
        case KZStoredForm::SafePointer: {
            KZTypedClass* object = type.mGetObject(member);
            // A pointer may hold an object that is not a KZSerializable and has no members to look
            // up. That case and a null pointer return false.
            return object && object->IsA(KZSerializable::cTypeHash) &&
                   static_cast<KZSerializable*>(object)->SerializeMemberByName(context, name, stream,
                                                                               isWriting);
        }
        default:
            return false;
    }
}

// Follows a dotted name one step at a time. For "Position.X", the first part is "Position" and
// SerializePart gets "X". The search starts at the most derived type, so a member there hides one
// of the same name in a base.
bool KZSerializable::SerializeMemberByName(KZSerializeContext* context, const KZString& name,
                                           KZStream* stream, bool isWriting) {
    const std::string_view text = name.GetView();
    const std::string_view first = text.substr(0, text.find('.'));
    const KZMember* member = nullptr;
    for (const KZRecordType* type = GetRecordType(); type && !member; type = type->mGetBase())
        member = type->Find(first);
    if (!member)
        return false;
    void* address = GetAddress(this, *member);
    bool ok = false;
    if (first.size() < text.size()) {
        ok = SerializePart(*member->mType, context, KZString(text.substr(first.size() + 1)), stream,
                           isWriting, address);
    } else {
        ok = KZSerializeStored(*member->mType, context, stream, isWriting, address);
        // Called after failures too, with the result. For a dotted name it is not called here; a
        // nested record calls its own when the last part is reached.
        OnMemberSerialized(context, name, address, isWriting, ok);
    }
    if (ok && !isWriting && context)
        context->AddCompleted(this); // values that the record derives from its members are now stale
    return ok;
}

// Copies by writing the source to memory and reading that into the target, so owned objects are
// duplicated or read into those the target already has. If reading fails, the target may be left
// partly changed.
bool KZCopySerializable(KZSerializable* source, KZSerializable* target) {
    KZStream written, read;
    written.OpenGrowingBuffer();
    KZSerializeContext context;
    if (!KZSerializeContext::SerializeObject(&context, &written, true, source))
        return false;
    // Reading numbers the keys from the start again, so the numbers given out while writing must
    // be gone, or every object would seem to have been read already.
    context.Reset();
    read.AttachBuffer(written.GetBuffer(), written.GetSize());
    return KZSerializeContext::SerializeObject(&context, &read, false, target) &&
           context.PostSerialize(false);
}
