#pragma once

#include "engine/math/kzvector.h"

// A 4 x 4 matrix for row vectors: a point is multiplied on the left, the translation is row 3, and a * b
// applies a first.
struct alignas(16) KZMatrix44 {
    f32 m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    constexpr KZMatrix44() = default;
    KZMatrix44(f32 m00, f32 m01, f32 m02, f32 m03, f32 m10, f32 m11, f32 m12, f32 m13, f32 m20, f32 m21,
               f32 m22, f32 m23, f32 m30, f32 m31, f32 m32, f32 m33)
        : m{{m00, m01, m02, m03}, {m10, m11, m12, m13}, {m20, m21, m22, m23}, {m30, m31, m32, m33}} {
        KZ_ASSERT(reinterpret_cast<u64>(this) % 16 == 0, "Invalid alignment!");
    }

    static const KZMatrix44& GetIdentity();
    static KZMatrix44 Multiply(const KZMatrix44& a, const KZMatrix44& b);
    // The result may be one of the operands.
    static void Multiply(KZMatrix44* out, const KZMatrix44& a, const KZMatrix44& b) { *out = Multiply(a, b); }
    KZMatrix44 operator*(const KZMatrix44& other) const { return Multiply(*this, other); }
    bool operator==(const KZMatrix44&) const = default;

    // The axes are the first three components of rows 0, 1 and 2. Setting an axis leaves its w unchanged.
    KZVector3 GetXAxis() const { return GetRow(0); }
    KZVector3 GetYAxis() const { return GetRow(1); }
    KZVector3 GetZAxis() const { return GetRow(2); }
    KZVector3 GetTranslation() const { return GetRow(3); }
    void SetXAxis(const KZVector3& axis) { SetRow(0, axis); }
    void SetYAxis(const KZVector3& axis) { SetRow(1, axis); }
    void SetZAxis(const KZVector3& axis) { SetRow(2, axis); }
    void SetTranslation(const KZVector3& translation) { SetRow(3, translation); }

    // Points are translated, but vectors are not. Neither result is normalised.
    KZVector3 TransformPoint(const KZVector3& point) const { return Transform({point, 1}).GetXYZ(); }
    KZVector3 TransformVector(const KZVector3& vector) const { return Transform({vector, 0}).GetXYZ(); }
    // Transforms a point and divides it by the resulting w, unless that is 0.
    KZVector3 TransformCoord(const KZVector3& point) const {
        const KZVector4 result = Transform({point, 1});
        return result.w == 0.0f ? result.GetXYZ() : result.GetXYZ() / result.w;
    }
    KZVector4 Transform(const KZVector4& vector) const {
        f32 out[4];
        for (u32 column = 0; column < 4; ++column)
            out[column] = vector.x * m[0][column] + vector.y * m[1][column] + vector.z * m[2][column] +
                          vector.w * m[3][column];
        return {out[0], out[1], out[2], out[3]};
    }

    // Each of these replaces the whole matrix by a rotation. Euler angles turn about z, then x, then y.
    void SetRotationFromEuler(f32 x, f32 y, f32 z);
    void SetRotationAboutAxis(const KZVector3& unitAxis, f32 angle);
    // Points +Y along `forward` and +Z as close to `up` as possible. Both arguments must be unit vectors.
    void SetLookDirection(const KZVector3& forward, const KZVector3& up);

    // Stored as sixteen f32, row by row.
    bool Serialize(KZStream* stream, bool isWriting, bool swap);

private:
    KZVector3 GetRow(u32 row) const { return {m[row][0], m[row][1], m[row][2]}; }
    void SetRow(u32 row, const KZVector3& xyz) {
        m[row][0] = xyz.x;
        m[row][1] = xyz.y;
        m[row][2] = xyz.z;
    }
};

// Returns the unit vector to the right when looking along `forward`. If `up` is parallel to `forward`, it
// asserts and uses the least parallel world axis instead.
KZVector3 KZGetRightAxis(const KZVector3& forward, const KZVector3& up);

// Returns the general inverse, or the identity if the matrix is singular.
KZMatrix44 XMMatrixInverse(const KZMatrix44& matrix);

inline void XMScalarSinCos(f32* sine, f32* cosine, f32 angle) {
    *sine = std::sin(angle);
    *cosine = std::cos(angle);
}
