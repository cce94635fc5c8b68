#pragma once

#include "engine/math/kzmatrix44.h"

// An axis-aligned box. It starts empty, with its minimum above its maximum.
struct KZBoundingBox {
    KZVector3 mMin = {cMaxFloat, cMaxFloat, cMaxFloat};
    KZVector3 mMax = {-cMaxFloat, -cMaxFloat, -cMaxFloat};

    bool IsValid() const { return mMin.x <= mMax.x; }
    KZVector3 GetCenter() const { return (mMin + mMax) * 0.5f; }

    void AddPoint(const KZVector3& point);
    void Merge(const KZBoundingBox& other);
    void ScaleAboutCenter(const KZVector3& factors);
};

// A sphere. A negative radius means that it is empty.
struct KZSphere {
    KZVector3 mCenter;
    f32 mRadius = -cMaxFloat;

    bool IsEmpty() const { return mRadius < 0.0f; }

    // These grow the sphere just enough to enclose the point or the other sphere.
    void AddPoint(const KZVector3& point);
    void Merge(const KZSphere& other);
};

// A camera's view frustum, as six planes (a, b, c, d) with inward unit normals.
struct KZFrustum {
    KZVector4 mPlanes[6];

    void SetFromMatrix(const KZMatrix44& viewProjection);
    bool IsSphereOutside(const KZVector3& center, f32 radius) const;
    // Returns true if a sphere stays outside one of the planes all the way from one point to the other.
    bool IsCapsuleOutside(const KZVector3& from, const KZVector3& to, f32 radius) const;
};
