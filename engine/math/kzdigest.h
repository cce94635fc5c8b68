#pragma once

#include "engine/utilities/kztypes.h"

#include <nettle/sha1.h>

constexpr u32 cDigestSize = 20;

// Computes the digest that detects damaged files and packets, from data that is added in pieces. The digest
// is SHA-1 combined with a fixed XOR mask.
class KZDigest {
public:
    KZDigest() { sha1_init(&mState); }

    void Add(const void* data, u64 length) { sha1_update(&mState, length, static_cast<const u8*>(data)); }
    // Writes the 20-byte digest and resets the state.
    void Finish(u8* out);

private:
    sha1_ctx mState;
};

// Computes the same digest for one contiguous block.
void ComputeSHA1(const void* data, u64 length, u8* out);
