// Serialisation of the math types.

#include "engine/math/kzcolor.h"
#include "engine/math/kzplacement.h"
#include "engine/math/kzrect.h"

#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"

#include <cstring>

namespace {

// Passes each number to the stream with its own size, so that a swap applies within one number and
// never across neighbours. It stops at the first failure, so a failed read can leave the earlier
// numbers already replaced.
template <class T>
bool SerializeNumbers(KZStream* stream, bool isWriting, bool swap, std::initializer_list<T*> numbers) {
    if (!KZ_ASSERT(stream, "pStream must be set to a valid stream!"))
        return false;
    for (T* number : numbers) {
        if (!stream->SerializeBytes(number, sizeof(T), isWriting, swap))
            return false;
    }
    return true;
}

// `names` holds one letter for each component, in the same order as `numbers`.
template <class T>
bool SerializeComponent(KZSerializeContext* context, const char* name, KZStream* stream, bool isWriting,
                        const char* names, std::initializer_list<T*> numbers) {
    if (!KZ_ASSERT(context, "pContext must be set to a valid context!"))
        return false;
    // An empty name has to be caught first, because strchr would find the terminator of `names`
    // and the index would lie one past the last number. A longer name such as "xy" is rejected by
    // its second character. For "y" in "xyz" the offset is 1, which selects the second number. A
    // rejected name leaves the stream untouched.
    const char* found = *name ? std::strchr(names, *name) : nullptr;
    if (!found || name[1])
        return false;
    return SerializeNumbers(stream, isWriting, context->mSwapBytes, {numbers.begin()[found - names]});
}

} // namespace

bool KZVector2::Serialize(KZStream* stream, bool isWriting, bool swap) {
    return SerializeNumbers(stream, isWriting, swap, {&x, &y});
}

bool KZVector2::SerializeMember(KZSerializeContext* context, const char* name, KZStream* stream,
                                bool isWriting) {
    return SerializeComponent(context, name, stream, isWriting, "xy", {&x, &y});
}

bool KZVector3::Serialize(KZStream* stream, bool isWriting, bool swap) {
    return SerializeNumbers(stream, isWriting, swap, {&x, &y, &z});
}

bool KZVector3::SerializeMember(KZSerializeContext* context, const char* name, KZStream* stream,
                                bool isWriting) {
    return SerializeComponent(context, name, stream, isWriting, "xyz", {&x, &y, &z});
}

template <>
bool KZVector3Int<i32>::Serialize(KZStream* stream, bool isWriting, bool swap) {
    return SerializeNumbers(stream, isWriting, swap, {&x, &y, &z});
}

template <>
bool KZVector3Int<i32>::SerializeMember(KZSerializeContext* context, const char* name, KZStream* stream,
                                        bool isWriting) {
    return SerializeComponent(context, name, stream, isWriting, "xyz", {&x, &y, &z});
}

bool KZColor::Serialize(KZStream* stream, bool isWriting, bool swap) {
    return SerializeNumbers(stream, isWriting, swap, {&r, &g, &b, &a});
}

bool KZColor::SerializeMember(KZSerializeContext* context, const char* name, KZStream* stream,
                              bool isWriting) {
    return SerializeComponent(context, name, stream, isWriting, "rgba", {&r, &g, &b, &a});
}

bool KZRectInt::Serialize(KZStream* stream, bool isWriting, bool swap) {
    // The rectangle is stored as two 64-bit halves, so a swap works on eight bytes at a time.
    // Serialising it in smaller units would change the swapped format. Because a read goes into
    // the copy first, a failure leaves the rectangle as it was.
    u64 halves[2];
    static_assert(sizeof halves == sizeof *this);
    std::memcpy(halves, this, sizeof halves);
    if (!SerializeNumbers(stream, isWriting, swap, {&halves[0], &halves[1]}))
        return false;
    std::memcpy(this, halves, sizeof halves);
    return true;
}

bool KZMatrix44::Serialize(KZStream* stream, bool isWriting, bool swap) {
    // A read goes straight into the matrix, so a failure can leave a mixture of new and old rows.
    for (auto& row : m) {
        if (!SerializeNumbers(stream, isWriting, swap, {&row[0], &row[1], &row[2], &row[3]}))
            return false;
    }
    return true;
}

bool KZPlacement::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    if (!KZ_ASSERT(context, "pContext must be set to a valid context!"))
        return false;
    const bool swap = context->mSwapBytes;
    // The order of these calls is the stored format. The up vector is not part of it.
    if (!mPosition.Serialize(stream, isWriting, swap) || !mForward.Serialize(stream, isWriting, swap) ||
        !mScale.Serialize(stream, isWriting, swap))
        return false;
    // After a read, the axes are set again from the new forward vector and the up vector that the
    // placement already had. The result can therefore depend on the placement's state before the
    // read.
    if (!isWriting)
        SetAxes(mForward, mUp);
    return true;
}
