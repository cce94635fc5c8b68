#pragma once

// The orbit camera of the level editor. The eye circles a pivot and looks at it. The right mouse button turns it,
// the wheel zooms, and W, A, S, D, Q and E move the pivot; a gamepad and touch gestures do the same. Its owner must
// be a KZGameCamera. Everything here belongs to the Update job, and angles are radians.

#include "engine/core/kzcomponent.h"
#include "engine/math/kzvector.h"

#include <numbers>

class EditorModeCameraComponent : public KZComponent {
public:
    static constexpr f32 cStartDistance = 20.0f;
    static constexpr f32 cStartYaw = std::numbers::pi_v<f32>;

    ~EditorModeCameraComponent() override;

    KZVector3 mPivot;
    f32 mDistance = cStartDistance;
    f32 mYaw = cStartYaw;
    f32 mPitch = 0.0f; // how far the eye is above the pivot
    bool mGamepadEnabled = true;
    bool mMouseKeyboardEnabled = true;
    bool mSubscribeGestures = false; // read by PostCreate
    f32 mMoveSpeed = 1.0f;
    f32 mZoomSpeed = 1.0f;

    void PostCreate() override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;

private:
    void ReadMouse();
    void ReadKeyboard(f32 deltaTime);
    void ReadGamepad(f32 deltaTime);
    // The direction is right, forward and down. The step is a share of the distance, but never less than a unit.
    void MovePivot(const KZVector3& direction, f32 shareOfDistance, f32 factor);
    // An amount of 1 halves the distance.
    void Zoom(f32 amount);

    KZ_CLASS(EditorModeCameraComponent, KZComponent)
};
