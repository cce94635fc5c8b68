#pragma once

#include "host/types.h"

#include <algorithm>

// Returns half the vertical angle of a view in degrees. A tall, narrow picture shows less at its sides instead of
// opening the view without limit.
inline f32 KZGetVerticalHalfAngle(f32 fieldOfView, f32 aspectRatio) {
    constexpr f32 cWidest = 45.0f;
    return std::min(fieldOfView / aspectRatio, std::max(fieldOfView, cWidest));
}
