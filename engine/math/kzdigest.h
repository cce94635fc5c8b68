#pragma once

#include "engine/core/kztypes.h"

constexpr u32 cDigestSize = 20;

// The digest that guards files and packets against damage, computed in pieces: SHA-1, combined with a fixed
// mask.
class KZDigest {
public:
    void Add(const void* data, u64 length);
    // Ends the digest; a new one starts afterwards.
    void Finish(u8* out);

private:
    void AddBlock(const u8* block);

    u32 mState[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
    u64 mLength = 0;
    u8 mBlock[64];
};

// The digest of one piece of memory; out takes 20 bytes.
void ComputeSHA1(const void* data, u64 length, u8* out);
