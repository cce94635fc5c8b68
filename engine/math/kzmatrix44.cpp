#include "engine/math/kzmatrix44.h"

const KZMatrix44& KZMatrix44::GetIdentity() {
    static constexpr KZMatrix44 sIdentity;
    return sIdentity;
}

KZMatrix44 KZMatrix44::Multiply(const KZMatrix44& a, const KZMatrix44& b) {
    KZMatrix44 result;
    for (u32 row = 0; row < 4; ++row) {
        for (u32 column = 0; column < 4; ++column)
            result.m[row][column] = a.m[row][0] * b.m[0][column] + a.m[row][1] * b.m[1][column] +
                                    a.m[row][2] * b.m[2][column] + a.m[row][3] * b.m[3][column];
    }
    return result;
}

void KZMatrix44::SetRotationFromEuler(f32 x, f32 y, f32 z) {
    f32 sx, cx, sy, cy, sz, cz;
    XMScalarSinCos(&sx, &cx, x);
    XMScalarSinCos(&sy, &cy, y);
    XMScalarSinCos(&sz, &cz, z);
    *this = KZMatrix44();
    SetXAxis({cz * cy + sz * sx * sy, sz * cx, sz * sx * cy - cz * sy});
    SetYAxis({cz * sx * sy - sz * cy, cz * cx, cz * sx * cy + sz * sy});
    SetZAxis({cx * sy, -sx, cx * cy});
}

void KZMatrix44::SetRotationAboutAxis(const KZVector3& unitAxis, f32 angle) {
    f32 sine, cosine;
    XMScalarSinCos(&sine, &cosine, angle);
    // For each world axis, the component along the rotation axis is kept and the rest is rotated.
    const auto turn = [&](const KZVector3& axis) {
        return axis * cosine + unitAxis * (unitAxis.Dot(axis) * (1.0f - cosine)) +
               unitAxis.Cross(axis) * sine;
    };
    *this = KZMatrix44();
    SetXAxis(turn(KZVector3::cUnitX));
    SetYAxis(turn(KZVector3::cUnitY));
    SetZAxis(turn(KZVector3::cUnitZ));
}

void KZMatrix44::SetLookDirection(const KZVector3& forward, const KZVector3& up) {
    KZ_ASSERT(forward.IsNormalized(), "forward vector must be normalized");
    const KZVector3 right = KZGetRightAxis(forward, up);
    *this = KZMatrix44();
    SetXAxis(right);
    SetYAxis(forward);
    SetZAxis(right.Cross(forward));
}

KZVector3 KZGetRightAxis(const KZVector3& forward, const KZVector3& up) {
    constexpr f32 cParallel = 1e-4f; // the sine of the angle below which directions are parallel
    const KZVector3 right = forward.Cross(up);
    const f32 least = cParallel * cParallel * forward.LengthSquared() * up.LengthSquared();
    if (KZ_ASSERT(right.LengthSquared() > least, "forward and worldUp vectors cannot be co-linear"))
        return right.GetNormalized();

    const f32 x = std::abs(forward.x), y = std::abs(forward.y), z = std::abs(forward.z);
    const KZVector3& axis = z <= x && z <= y ? KZVector3::cUnitZ
                            : x <= y         ? KZVector3::cUnitX
                                             : KZVector3::cUnitY;
    return forward.Cross(axis).GetNormalized();
}

KZMatrix44 XMMatrixInverse(const KZMatrix44& matrix) {
    // This uses the 2 x 2 determinants of the upper two rows (u) and the lower two (l), for the column pairs
    // 01, 02, 03, 12, 13 and 23. It works in f64, because f32 is not precise enough for a distant camera.
    const auto& m = matrix.m;
    const auto pair = [&](u32 row, u32 i, u32 j) {
        return f64(m[row][i]) * m[row + 1][j] - f64(m[row][j]) * m[row + 1][i];
    };
    const f64 u[6] = {pair(0, 0, 1), pair(0, 0, 2), pair(0, 0, 3),
                      pair(0, 1, 2), pair(0, 1, 3), pair(0, 2, 3)};
    const f64 l[6] = {pair(2, 0, 1), pair(2, 0, 2), pair(2, 0, 3),
                      pair(2, 1, 2), pair(2, 1, 3), pair(2, 2, 3)};
    const f64 determinant = u[0] * l[5] - u[1] * l[4] + u[2] * l[3] + u[3] * l[2] - u[4] * l[1] + u[5] * l[0];

    // The determinant is at most the product of the rows' lengths. A tiny fraction of that is just rounding
    // error.
    f64 most = 1.0;
    for (const auto& row : m)
        most *= KZVector4(row[0], row[1], row[2], row[3]).Length();
    if (!(std::abs(determinant) > most * 1e-14))
        return KZMatrix44::GetIdentity();

    const f64 scale = 1.0 / determinant;
    // Each column is computed from the opposite row and the determinants of the other half.
    KZMatrix44 inverse;
    const auto setColumn = [&](u32 column, const f32* row, const f64* d, f64 factor) {
        inverse.m[0][column] = (row[1] * d[5] - row[2] * d[4] + row[3] * d[3]) * factor;
        inverse.m[1][column] = (row[2] * d[2] - row[0] * d[5] - row[3] * d[1]) * factor;
        inverse.m[2][column] = (row[0] * d[4] - row[1] * d[2] + row[3] * d[0]) * factor;
        inverse.m[3][column] = (row[1] * d[1] - row[0] * d[3] - row[2] * d[0]) * factor;
    };
    setColumn(0, m[1], l, scale);
    setColumn(1, m[0], l, -scale);
    setColumn(2, m[3], u, scale);
    setColumn(3, m[2], u, -scale);
    return inverse;
}
