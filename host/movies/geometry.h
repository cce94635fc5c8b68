#pragma once

// Positions and transformations in the plane.

#include "host/types.h"

#include <cmath>

namespace host::movies {

struct Point {
    f32 x = 0.0f;
    f32 y = 0.0f;

    bool operator==(const Point&) const = default;
};

// Works like std::floor for values that fit into an i32. It is much faster on processors without a floor
// instruction.
inline i32 Floor(f32 value) {
    const i32 whole = i32(value);
    return whole - (value < f32(whole));
}

// Maps a point to (a·x + c·y + tx, b·x + d·y + ty).
struct Matrix {
    f32 a = 1.0f;
    f32 b = 0.0f;
    f32 c = 0.0f;
    f32 d = 1.0f;
    f32 tx = 0.0f;
    f32 ty = 0.0f;

    bool operator==(const Matrix&) const = default;

    Point Apply(Point p) const { return {a * p.x + c * p.y + tx, b * p.x + d * p.y + ty}; }

    // Applies the inner transformation first and then this one.
    Matrix operator*(const Matrix& inner) const {
        const Point origin = Apply({inner.tx, inner.ty});
        return {a * inner.a + c * inner.b,
                b * inner.a + d * inner.b,
                a * inner.c + c * inner.d,
                b * inner.c + d * inner.d,
                origin.x,
                origin.y};
    }

    // If the matrix is singular, every point maps to a position far outside the stage.
    Point ApplyInverse(Point p) const {
        const f32 determinant = a * d - b * c;
        if (determinant == 0.0f)
            return {-1e9f, -1e9f};
        const f32 x = p.x - tx;
        const f32 y = p.y - ty;
        return {(d * x - c * y) / determinant, (a * y - b * x) / determinant};
    }

    // Returns true if the matrix neither rotates nor mirrors, so that drawing can snap to whole pixels.
    bool IsUpright() const { return b == 0.0f && c == 0.0f && a > 0.0f && d > 0.0f; }

    f32 GetScale() const { return std::sqrt(std::abs(a * d - b * c)); }
};

} // namespace host::movies
