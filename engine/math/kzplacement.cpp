/*
 * Keeps a placement's axes, scale and position in step with its matrix. Each setter changes the
 * vectors and then ends in UpdateMatrix, which rebuilds mMatrix from them through
 * KZComposeWorldMatrix. GetViewMatrix reads the vectors and not mMatrix, so it is right even
 * before UpdateMatrix has run.
 */
#include "engine/math/kzplacement.h"

void KZPlacement::UpdateMatrix() {
    mMatrix = KZComposeWorldMatrix(*this);
}

void KZPlacement::SetFromMatrix(const KZMatrix44& matrix) {
    // An axis of length 0 keeps its default direction and has the scale 0.
    const auto getAxis = [](const KZVector3& row, const KZVector3& defaultAxis) {
        return row == KZVector3::cZero ? defaultAxis : row.GetNormalized();
    };
    mRight = getAxis(matrix.GetXAxis(), KZVector3::cUnitX);
    mForward = getAxis(matrix.GetYAxis(), KZVector3::cUnitY);
    mUp = getAxis(matrix.GetZAxis(), KZVector3::cUnitZ);
    // Lengths are never negative, so a mirrored matrix yields left-handed axes and not a negative
    // scale. A row (0, 2, 0) gives the axis (0, 1, 0) and the scale 2.
    mScale = {matrix.GetXAxis().Length(), matrix.GetYAxis().Length(), matrix.GetZAxis().Length()};
    mPosition = matrix.GetTranslation();
    UpdateMatrix();
}

void KZPlacement::SetOrientation(const KZVector3& forward, const KZVector3& worldUp) {
    KZ_ASSERT(forward.IsNormalized(), "forward vector must be normalized");
    KZ_ASSERT(worldUp.IsNormalized(), "worldUp vector must be normalized");
    // The asserts tolerate a length error of 0.0001, which normalizing again removes.
    SetAxes(forward.GetNormalized(), worldUp.GetNormalized());
}

void KZPlacement::SetAxes(const KZVector3& forward, const KZVector3& worldUp) {
    const KZVector3 right = KZGetRightAxis(forward, worldUp);
    mForward = forward;
    mRight = right;
    // X cross Y is Z here, so the order of the operands matters: swapping them would point up
    // downwards.
    mUp = right.Cross(forward);
    UpdateMatrix();
}

// The axes are perpendicular unit vectors, so the inverse rotation is the transpose, with the axes
// in the columns. With default axes and the position (0, 5, 0), the last row starts 0, -5, 0, and
// the world point (0, 8, 0) lands at y = 3.
KZMatrix44 KZPlacement::GetViewMatrix() const {
    const KZVector3 origin = {-mRight.Dot(mPosition), -mForward.Dot(mPosition), -mUp.Dot(mPosition)};
    return {mRight.x, mForward.x, mUp.x,    0, //
            mRight.y, mForward.y, mUp.y,    0, //
            mRight.z, mForward.z, mUp.z,    0, //
            origin.x, origin.y,   origin.z, 1};
}

KZMatrix44 KZComposeWorldMatrix(const KZPlacement& placement) {
    KZMatrix44 matrix;
    matrix.SetXAxis(placement.mRight * placement.mScale.x);
    matrix.SetYAxis(placement.mForward * placement.mScale.y);
    matrix.SetZAxis(placement.mUp * placement.mScale.z);
    matrix.SetTranslation(placement.mPosition);
    return matrix;
}
