#pragma once

#include "engine/math/kzvector.h"

// A colour with four f32 components, normally from 0 to 1. Values above 1 are brighter than white.
struct KZColor {
    f32 r = 0, g = 0, b = 0, a = 0;

    static const KZColor cWhite;

    // Packed colours are 0xAARRGGBB.
    void SetFromARGB(u32 argb);
    static KZColor FromARGB(u32 argb) {
        KZColor color;
        color.SetFromARGB(argb);
        return color;
    }
    u32 GetARGB() const;

    // Converts to linear space by raising red, green and blue to the power 2.2.
    KZColor GetLinear() const;

    constexpr bool operator==(const KZColor&) const = default;

    bool Serialize(KZStream* stream, bool isWriting, bool swap);
    // Reads or writes the component "r", "g", "b" or "a". Returns false for any other name.
    bool SerializeMember(KZSerializeContext* context, const char* name, KZStream* stream, bool isWriting);
};

inline constexpr KZColor KZColor::cWhite{1, 1, 1, 1};
