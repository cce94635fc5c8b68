#pragma once

// Lets the user fly its owner, a KZGameObject3D. The mouse and the stick turn it, and keys move it along its own axes
// or the world's. Each Update forgets the keys, so call PollInput before it.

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

    // Returns true if the controller has consumed the event.
    bool HandleButton(u32 inputCode, bool pressed);
    bool PollInput();
    // Returns a unit vector, or zero.
    KZVector3 GetMoveDirection() const;
    // Takes angles in radians. The pitch stops just before straight up and straight down.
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
