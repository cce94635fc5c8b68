#pragma once

// Moves its owner, a KZGameObject3D, on a circle around a point while it swings up and down and looks at that
// point.

#include "engine/core/kzcomponent.h"
#include "engine/math/kzvector.h"

class OrbitComponent : public KZComponent {
public:
    void Update(f32 deltaTime) override;

    KZVector3 mCenter;
    f32 mRadius = 700.0f;
    f32 mSpeed = 0.05f;      // revolutions per second
    f32 mHeight = 200.0f;    // the amplitude of the swing
    f32 mHeightSpeed = 0.3f; // swings per second

private:
    f32 mTime = 0.0f;

    KZ_CLASS(OrbitComponent, KZComponent)
};
