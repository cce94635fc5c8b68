#pragma once

// Free flight for its owner, a KZGameObject3D. Mouse and stick turn it, and keys move it along its own axes or
// the world's. The keys count for one frame, so call PollInput before each Update.

#include "engine/core/kzcomponent.h"
#include "engine/math/kzvector.h"

class KZGameObject3D;

class FlyController : public KZComponent {
public:
    struct Keys {
        bool mLockToGlobalAxes = false;
        bool mForward = false, mBack = false, mLeft = false, mRight = false, mUp = false, mDown = false;

        bool operator==(const Keys&) const = default;
    };

    // Returns true when the controller has consumed the event.
    bool HandleButton(u32 inputCode, bool pressed);
    bool PollInput();
    // Of unit length, or zero.
    KZVector3 GetMoveDirection() const;
    // In radians. The pitch stops just short of straight up and straight down.
    void Turn(f32 yaw, f32 pitch);

    void PostCreate() override;
    void Update(f32 deltaTime) override;

    bool mRotationEnabled = true;
    bool mMovementEnabled = true;
    f32 mSensitivity = 0.0075f; // radians for each pixel
    f32 mSpeed = 7.0f;          // units per second
    Keys mKeys;

private:
    KZGameObject3D* GetPositionedOwner() const;
    void TurnByDevices();

    KZ_CLASS(FlyController, KZComponent)
};
