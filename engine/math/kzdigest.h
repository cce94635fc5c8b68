#pragma once

#include "engine/utilities/kztypes.h"

#include <nettle/sha1.h>

constexpr u32 cDigestSize = 20;

// The digest that tells damaged files and packets from whole ones, taken in pieces: SHA-1 under a fixed mask.
class KZDigest {
public:
    KZDigest() { sha1_init(&mState); }

    void Add(const void* data, u64 length) { sha1_update(&mState, length, static_cast<const u8*>(data)); }
    // Writes the 20 bytes and begins anew.
    void Finish(u8* out);

private:
    sha1_ctx mState;
};

// The same for data that lies in one piece.
void ComputeSHA1(const void* data, u64 length, u8* out);
