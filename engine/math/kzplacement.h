#pragma once

#include "engine/math/kzmatrix44.h"

// Where a thing stands and how it is turned and scaled, with the matrix that says the same. Whoever changes
// the vectors directly calls UpdateMatrix afterwards; the operations that set them do so themselves.
struct KZPlacement {
    KZVector3 mPosition;
    KZVector3 mForward = KZVector3::cUnitY;
    KZVector3 mScale = {1, 1, 1};
    KZVector3 mRight = KZVector3::cUnitX;
    KZVector3 mUp = KZVector3::cUnitZ;
    KZMatrix44 mMatrix;

    void UpdateMatrix();
    void SetFromMatrix(const KZMatrix44& matrix);
    // Turns to look along forward, with up as near to worldUp as that allows; both are of unit length.
    // Position and scale stay.
    void SetOrientation(const KZVector3& forward, const KZVector3& worldUp);

    f32 GetScaledDistance(f32 distance) const { return distance * mScale.Length(); }
    // From the world into the space of a camera that stands here; takes no notice of the scale.
    KZMatrix44 GetViewMatrix() const;

    // Stored as position, forward and scale.
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);

private:
    void SetAxes(const KZVector3& forward, const KZVector3& worldUp);
};

// The matrix that UpdateMatrix stores.
KZMatrix44 KZComposeWorldMatrix(const KZPlacement& placement);
