/*
 * Grows boxes and spheres around points and other shapes, and tests spheres and capsules against a
 * view frustum. Adding a point is a merge with a shape of zero size, and the empty starting values
 * let the first merge simply take over the other shape. SetFromMatrix must fill the planes before
 * either outside test is used.
 */
#include "engine/math/kzshapes.h"

#include <algorithm>

void KZBoundingBox::AddPoint(const KZVector3& point) {
    Merge({point, point});
}

void KZBoundingBox::Merge(const KZBoundingBox& other) {
    mMin = {std::min(mMin.x, other.mMin.x), std::min(mMin.y, other.mMin.y), std::min(mMin.z, other.mMin.z)};
    mMax = {std::max(mMax.x, other.mMax.x), std::max(mMax.y, other.mMax.y), std::max(mMax.z, other.mMax.z)};
}

void KZBoundingBox::ScaleAboutCenter(const KZVector3& factors) {
    // An empty box has its centre at 0, so scaling it by 0 would turn it into a valid box at the
    // origin.
    if (!IsValid())
        return;
    const KZVector3 center = GetCenter();
    mMin = center + (mMin - center) * factors;
    mMax = center + (mMax - center) * factors;
}

void KZSphere::AddPoint(const KZVector3& point) {
    Merge({point, 0.0f});
}

void KZSphere::Merge(const KZSphere& other) {
    if (other.IsEmpty())
        return;
    const KZVector3 offset = other.mCenter - mCenter;
    const f32 distance = offset.Length();
    // When the centres coincide, one sphere encloses the other, so this test or the next returns
    // before the division by distance.
    if (IsEmpty() || other.mRadius >= mRadius + distance) {
        *this = other;
        return;
    }
    if (mRadius >= other.mRadius + distance)
        return;
    // The new diameter runs from the far side of this sphere to the far side of the other.
    const KZVector3 direction = offset / distance;
    // Radius 1 at x = 0 and radius 2 at x = 5 span -1 to 7, which gives the centre 3 and the
    // radius 4.
    mCenter = (mCenter - direction * mRadius + other.mCenter + direction * other.mRadius) * 0.5f;
    mRadius = (distance + mRadius + other.mRadius) * 0.5f;
}

void KZFrustum::SetFromMatrix(const KZMatrix44& viewProjection) {
    const auto& m = viewProjection.m;
    const auto column = [&](u32 i) { return KZVector4(m[0][i], m[1][i], m[2][i], m[3][i]); };
    const KZVector4 x = column(0), y = column(1), z = column(2), w = column(3);
    // A point is inside when its clip coordinates satisfy -w <= x <= w, -w <= y <= w and 0 <= z <=
    // w. Each plane is one of these inequalities, and the near plane is z alone because depth
    // starts at 0.
    const KZVector4 planes[6] = {w + x, w - x, w + y, w - y, z, w - z};
    // Dividing all four components by the normal's length makes the plane's dot product a true
    // distance, which the tests compare with a radius.
    for (u32 i = 0; i < 6; ++i)
        mPlanes[i] = planes[i] / planes[i].GetXYZ().Length();
}

bool KZFrustum::IsCapsuleOutside(const KZVector3& from, const KZVector3& to, f32 radius) const {
    for (const KZVector4& plane : mPlanes) {
        // Both ends must be beyond the same plane. Ends beyond different planes can still have the
        // frustum between them.
        if (plane.Dot({from, 1.0f}) < -radius && plane.Dot({to, 1.0f}) < -radius)
            return true;
    }
    return false;
}

// A false result does not prove overlap: near a corner, a sphere can miss the frustum without
// being fully beyond any single plane.
bool KZFrustum::IsSphereOutside(const KZVector3& center, f32 radius) const {
    for (const KZVector4& plane : mPlanes) {
        if (plane.x * center.x + plane.y * center.y + plane.z * center.z + plane.w < -radius)
            return true;
    }
    return false;
}
