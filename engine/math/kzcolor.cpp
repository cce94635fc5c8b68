/*
 * Converts colours between floats and packed bytes, and to linear space.
 */
#include "engine/math/kzcolor.h"

#include <cmath>

namespace {

// Clamps to 0 to 255 and rounds to the nearest byte: 0.5 gives 127.5 + 0.5 = 128. NaN fails both
// comparisons and gives 0.
u32 ToByte(f32 channel) {
    if (channel >= 1.0f)
        return 255;
    return channel > 0.0f ? static_cast<u32>(channel * 255.0f + 0.5f) : 0;
}

} // namespace

void KZColor::SetFromARGB(u32 argb) {
    constexpr f32 cScale = 1.0f / 255.0f;
    r = static_cast<f32>(argb >> 16 & 0xFF) * cScale;
    g = static_cast<f32>(argb >> 8 & 0xFF) * cScale;
    b = static_cast<f32>(argb & 0xFF) * cScale;
    a = static_cast<f32>(argb >> 24) * cScale;
}

// Alpha is passed through unchanged.
KZColor KZColor::GetLinear() const {
    constexpr f64 cGamma = 2.2f;
    const auto linearize = [](f32 channel) { return static_cast<f32>(std::pow(f64{channel}, cGamma)); };
    return {linearize(r), linearize(g), linearize(b), a};
}

u32 KZColor::GetARGB() const {
    return ToByte(a) << 24 | ToByte(r) << 16 | ToByte(g) << 8 | ToByte(b);
}
