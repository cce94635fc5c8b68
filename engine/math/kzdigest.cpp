/*
 * Finishes a SHA-1 digest and XORs it in place with a fixed mask.
 */
#include "engine/math/kzdigest.h"

void KZDigest::Finish(u8* out) {
    static constexpr char cMask[] = "tower-defence-digest";
    // The extra byte is the string's terminating zero.
    static_assert(sizeof cMask == cDigestSize + 1);
    sha1_digest(&mState, cDigestSize, out);
    for (u32 i = 0; i < cDigestSize; ++i)
        out[i] ^= static_cast<u8>(cMask[i]);
}

void ComputeSHA1(const void* data, u64 length, u8* out) {
    KZDigest digest;
    digest.Add(data, length);
    digest.Finish(out);
}
