#pragma once

// The free camera of the level editor. The mouse turns it while the right button is held, and W, A, S, D, the
// arrow keys and Space move it along its own axes. Its owner must be a KZGameCamera. Everything here belongs to
// the Update job, and angles are degrees.

#include "engine/core/kzcomponent.h"
#include "engine/math/kzvector.h"

class FlightSimCameraComponent : public KZComponent {
public:
    bool mMouseEnabled = true;
    f32 mRotateSensitivity = 0.2f; // degrees for each unit of mouse movement
    f32 mFlySpeed = 150.0f;        // units per second
    f32 mYaw = 0.0f;
    f32 mPitch = 0.0f;
    f32 mRoll = 0.0f;
    KZVector3 mPosition;

    void Update(f32 deltaTime) override;

    KZ_CLASS(FlightSimCameraComponent, KZComponent)
};
