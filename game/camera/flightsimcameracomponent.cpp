#include "game/camera/flightsimcameracomponent.h"

#include "engine/core/kzgameobject3d.h"
#include "engine/deviceio/kzusermanager.h"
#include "game/camera/heldkeys.h"

namespace {

// Captures the mouse while the right button is held, and returns its movement from the next frame on.
KZVector2 ReadTurn() {
    const KZMouseState* mouse = gpDeviceManager->GetMouseState();
    if (!mouse || !mouse->mIsValid)
        return {};
    const bool isHeld = mouse->mButtons[1];
    if (isHeld != gpDeviceManager->IsMouseCaptured()) {
        gpDeviceManager->mCaptureMouse = isHeld;
        gpDeviceManager->mShow = !isHeld;
        return {};
    }
    return isHeld ? KZVector2(static_cast<f32>(mouse->mDelta.mX), static_cast<f32>(mouse->mDelta.mY))
                  : KZVector2();
}

KZMatrix44 GetRotation(const KZVector3& axis, f32 degrees) {
    KZMatrix44 rotation;
    rotation.SetRotationAboutAxis(axis, degrees * cDegreesToRadians);
    return rotation;
}

} // namespace

void FlightSimCameraComponent::Update(f32 deltaTime) {
    if (!gpUserManager->GetUser(0))
        return;
    const KZVector2 turn = mMouseEnabled ? ReadTurn() * mRotateSensitivity : KZVector2();
    mYaw -= turn.x;
    mYaw += mYaw < 0.0f ? 360.0f : mYaw >= 360.0f ? -360.0f : 0.0f;
    mPitch = KZClamp(mPitch - turn.y, -90.0f, 90.0f);
    mRoll = KZClamp(mRoll, 0.0f, 90.0f);

    using enum ScanCode;
    const KZVector3 move(GetKeyAxis({D, Right}, {A, Left}), GetKeyAxis({W, Up}, {S, Down}),
                         GetKeyAxis({Space}, {}));
    KZMatrix44 matrix = GetRotation(KZVector3::cUnitY, mRoll) * GetRotation(KZVector3::cUnitX, mPitch) *
                        GetRotation(KZVector3::cUnitZ, mYaw);
    mPosition += matrix.TransformVector(move.GetNormalized() * (mFlySpeed * deltaTime));
    matrix.SetTranslation(mPosition);
    static_cast<KZGameObject3D*>(GetOwner())->GetWorldPlacement().SetFromMatrix(matrix);
}
