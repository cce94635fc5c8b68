#pragma once

#include "host/types.h"

#include <cmath>
#include <cstring>

// SIMD vectors of four floats, matrices of four such rows, and quaternions.

namespace host::models {

using Float4 [[gnu::vector_size(16)]] = f32;

inline constexpr Float4 cX = {1, 0, 0, 0}, cY = {0, 1, 0, 0}, cZ = {0, 0, 1, 0};
inline constexpr Float4 cNoTurn = {0, 0, 0, 1}; // the identity quaternion

inline Float4 Load(const f32* values) {
    Float4 result;
    std::memcpy(&result, values, sizeof result);
    return result;
}

inline void Store(f32* values, Float4 vector) {
    std::memcpy(values, &vector, sizeof vector);
}

inline Float4 Load3(const f32* values) {
    return Float4{values[0], values[1], values[2], 0};
}

inline void Store3(f32* values, Float4 vector) {
    std::memcpy(values, &vector, 3 * sizeof(f32));
}

inline f32 Dot(Float4 a, Float4 b) {
    const Float4 product = a * b;
    return product[0] + product[1] + product[2] + product[3];
}

inline Float4 Cross(Float4 a, Float4 b) {
    return Float4{a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0], 0};
}

// Returns the fallback if the vector is too short to have a direction.
inline Float4 Normalise(Float4 vector, Float4 fallback) {
    const f32 square = Dot(vector, vector);
    return square > 1e-30f ? vector / std::sqrt(square) : fallback;
}

struct Matrix {
    Float4 rows[4] = {cX, cY, cZ, {0, 0, 0, 1}};
};

inline Matrix LoadMatrix(const f32* values) {
    return {{Load(values), Load(values + 4), Load(values + 8), Load(values + 12)}};
}

inline void StoreMatrix(f32* values, const Matrix& matrix) {
    for (u32 row = 0; row < 4; ++row) {
        Store(values + 4 * row, matrix.rows[row]);
    }
}

inline Float4 TransformDirection(Float4 v, const Matrix& matrix) {
    return v[0] * matrix.rows[0] + v[1] * matrix.rows[1] + v[2] * matrix.rows[2];
}

inline Float4 TransformPoint(Float4 v, const Matrix& matrix) {
    return TransformDirection(v, matrix) + matrix.rows[3];
}

// Applies `first` and then `second`. The last column of both must be (0, 0, 0, 1).
inline Matrix operator*(const Matrix& first, const Matrix& second) {
    return {{TransformDirection(first.rows[0], second), TransformDirection(first.rows[1], second),
             TransformDirection(first.rows[2], second), TransformPoint(first.rows[3], second)}};
}

inline f32 Determinant(const Matrix& matrix) {
    return Dot(matrix.rows[0], Cross(matrix.rows[1], matrix.rows[2]));
}

// The last column must be (0, 0, 0, 1) and the determinant must not be 0.
inline Matrix Inverse(const Matrix& matrix) {
    const Float4 x = Cross(matrix.rows[1], matrix.rows[2]);
    const Float4 y = Cross(matrix.rows[2], matrix.rows[0]);
    const Float4 z = Cross(matrix.rows[0], matrix.rows[1]);
    const f32 scale = 1 / Dot(matrix.rows[0], x);
    Matrix inverse = {{Float4{x[0], y[0], z[0], 0} * scale, Float4{x[1], y[1], z[1], 0} * scale,
                       Float4{x[2], y[2], z[2], 0} * scale, Float4{0, 0, 0, 1}}};
    inverse.rows[3] -= TransformDirection(matrix.rows[3], inverse);
    return inverse;
}

inline Matrix RotationMatrix(Float4 q) {
    const f32 x = q[0], y = q[1], z = q[2], w = q[3];
    return {{Float4{1 - 2 * (y * y + z * z), 2 * (x * y + w * z), 2 * (x * z - w * y), 0},
             Float4{2 * (x * y - w * z), 1 - 2 * (x * x + z * z), 2 * (y * z + w * x), 0},
             Float4{2 * (x * z + w * y), 2 * (y * z - w * x), 1 - 2 * (x * x + y * y), 0},
             Float4{0, 0, 0, 1}}};
}

// The first three rows of the matrix must be orthonormal and right-handed.
inline Float4 RotationQuaternion(const Matrix& matrix) {
    const auto& m = matrix.rows;
    // Compute the largest component from the diagonal, so that the others are never divided by a value close
    // to 0.
    const Float4 squares = {1 + m[0][0] - m[1][1] - m[2][2], 1 - m[0][0] + m[1][1] - m[2][2],
                            1 - m[0][0] - m[1][1] + m[2][2], 1 + m[0][0] + m[1][1] + m[2][2]};
    u32 largest = 0;
    for (u32 i = 1; i < 4; ++i) {
        largest = squares[i] > squares[largest] ? i : largest;
    }
    const f32 xy = m[0][1] + m[1][0], yz = m[1][2] + m[2][1], zx = m[2][0] + m[0][2];
    const f32 xw = m[1][2] - m[2][1], yw = m[2][0] - m[0][2], zw = m[0][1] - m[1][0];
    const f32 square = squares[largest];
    const Float4 candidates[4] = {
        {square, xy, zx, xw}, {xy, square, yz, yw}, {zx, yz, square, zw}, {xw, yw, zw, square}};
    return Normalise(candidates[largest], cNoTurn);
}

} // namespace host::models
