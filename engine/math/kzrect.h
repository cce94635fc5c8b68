#pragma once

#include "engine/math/kzvector.h"

// A rectangle on the ground or the screen. It excludes its maximum edges.
struct KZRect {
    KZVector2 mMin, mMax;

    void Set(f32 x, f32 y, f32 width, f32 height) {
        mMin = {x, y};
        mMax = {x + width, y + height};
    }
    bool Contains(f32 x, f32 y) const { return mMin.x <= x && x < mMax.x && mMin.y <= y && y < mMax.y; }
};

// A rectangle of pixels.
struct KZRectInt {
    i32 mLeft = 0, mTop = 0, mRight = 0, mBottom = 0;

    constexpr bool operator==(const KZRectInt&) const = default;

    // Stored as two halves of 8 bytes; a swapped stream holds each half reversed as a whole.
    bool Serialize(KZStream* stream, bool isWriting, bool swap);
};
