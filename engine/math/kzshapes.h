#pragma once

#include "engine/math/kzmatrix44.h"

// A box along the world's axes. It starts empty, with its minimum above its maximum.
struct KZBoundingBox {
    KZVector3 mMin = {cMaxFloat, cMaxFloat, cMaxFloat};
    KZVector3 mMax = {-cMaxFloat, -cMaxFloat, -cMaxFloat};

    bool IsValid() const { return mMin.x <= mMax.x; }
    KZVector3 GetCenter() const { return (mMin + mMax) * 0.5f; }

    void AddPoint(const KZVector3& point);
    void Merge(const KZBoundingBox& other);
    void ScaleAboutCenter(const KZVector3& factors);
};

// A sphere; empty while its radius is negative.
struct KZSphere {
    KZVector3 mCenter;
    f32 mRadius = -cMaxFloat;

    bool IsEmpty() const { return mRadius < 0.0f; }

    // Both grow the sphere by as little as takes in what is added.
    void AddPoint(const KZVector3& point);
    void Merge(const KZSphere& other);
};

// What a camera sees: six planes (a, b, c, d) with inward normals of length 1.
struct KZFrustum {
    KZVector4 mPlanes[6];

    void SetFromMatrix(const KZMatrix44& viewProjection);
    bool IsSphereOutside(const KZVector3& center, f32 radius) const;
};
