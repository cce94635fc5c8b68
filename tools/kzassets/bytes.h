#pragma once

// Helpers for writing compiled files: plain numbers, strings preceded by their length, and the digest that ends a
// file.

#include "engine/math/kzdigest.h"

#include <string>
#include <string_view>

template <class T>
void Append(std::string* bytes, T value) {
    bytes->append(reinterpret_cast<const char*>(&value), sizeof value);
}

inline void AppendText(std::string* bytes, std::string_view text) {
    Append(bytes, static_cast<u32>(text.size()));
    bytes->append(text);
}

inline void AppendDigest(std::string* bytes) {
    u8 digest[cDigestSize];
    ComputeSHA1(bytes->data(), bytes->size(), digest);
    bytes->append(reinterpret_cast<const char*>(digest), sizeof digest);
}
