#pragma once

// A camera that the user turns around a point, pans and zooms, with the mouse, the first gamepad or gestures.
// Its owner must be a KZGameObject3D. The members may be changed at any time in the Update job.

#include "engine/core/kzcomponent.h"
#include "engine/math/kzvector.h"

struct KZMessageData_ContinuousGestureEvent;

class AssetViewCameraComponent : public KZComponent {
public:
    void PostCreate() override;
    void HandleMessage(KZMessage* message) override;
    void Update(f32 deltaTime) override;

    KZVector3 mTarget;
    f32 mDistance = cStartDistance;
    f32 mTheta = 0.0f; // the azimuth in radians: the eye is towards +Y at 0, and towards +X at a quarter turn
    f32 mPhi = cStartPhi; // the elevation in radians
    bool mMouseEnabled = true;
    bool mGamepadEnabled = true;
    f32 mRotationMultiplier = 1.0f; // applies to panning too
    f32 mZoomMultiplier = 1.0f;

private:
    static constexpr f32 cStartDistance = 50.0f;
    static constexpr f32 cStartPhi = 0.2319f;

    void FollowMouse(f32 deltaTime);
    void FollowGamepad(f32 deltaTime);
    void FollowPanGesture(const KZMessageData_ContinuousGestureEvent& gesture);

    void Rotate(f32 theta, f32 phi);
    // The motion is relative to the azimuth.
    void Pan(const KZVector3& motion);
    // Each step halves the distance.
    void Zoom(f32 steps);
    void ResetView();

    KZ_CLASS(AssetViewCameraComponent, KZComponent)
};
