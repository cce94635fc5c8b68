#pragma once

#include "engine/math/kzmatrix44.h"

// An object's position, orientation and scale, with the equivalent matrix. Call UpdateMatrix after changing
// the vectors directly. The setter functions update the matrix themselves.
struct KZPlacement {
    KZVector3 mPosition;
    KZVector3 mForward = KZVector3::cUnitY;
    KZVector3 mScale = {1, 1, 1};
    KZVector3 mRight = KZVector3::cUnitX;
    KZVector3 mUp = KZVector3::cUnitZ;
    KZMatrix44 mMatrix;

    void UpdateMatrix();
    void SetFromMatrix(const KZMatrix44& matrix);
    // Turns to face `forward`, with the up axis as close to `worldUp` as possible. Both must be unit vectors.
    // The position and scale are unchanged.
    void SetOrientation(const KZVector3& forward, const KZVector3& worldUp);

    f32 GetScaledDistance(f32 distance) const { return distance * mScale.Length(); }
    // Returns the matrix from world space to the view space of a camera at this placement. It ignores the
    // scale.
    KZMatrix44 GetViewMatrix() const;

    // Stored as position, forward and scale.
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);

private:
    void SetAxes(const KZVector3& forward, const KZVector3& worldUp);
};

// Returns the matrix that UpdateMatrix stores.
KZMatrix44 KZComposeWorldMatrix(const KZPlacement& placement);
