#pragma once

#include "engine/math/kzvector.h"

// A colour of four f32, 0 to 1 each; above 1 it shines.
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

    // As light adds up: red, green and blue to the power 2.2.
    KZColor GetLinear() const;

    constexpr bool operator==(const KZColor&) const = default;

    bool Serialize(KZStream* stream, bool isWriting, bool swap);
    // Reads or writes the component "r", "g", "b" or "a"; false for any other name.
    bool SerializeMember(KZSerializeContext* context, const char* name, KZStream* stream, bool isWriting);
};

inline constexpr KZColor KZColor::cWhite{1, 1, 1, 1};
