#include "game/utilities/flycontroller.h"

#include "engine/core/kzgameobject3d.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"

#include <numbers>

namespace {

constexpr f32 cSteepestPitch = std::numbers::pi_v<f32> / 2 - 0.1f;
constexpr f32 cStickSpeed = 5.0f; // a full tilt counts as this many pixels

template <class IsActive>
FlyController::Keys ReadKeys(IsActive isActive) {
    using enum KZBindingId;
    return {gpInputBindingTable->IsDown(LockToGlobalAxes),
            isActive(FlyControllerForward),
            isActive(FlyControllerBack),
            isActive(FlyControllerLeft),
            isActive(FlyControllerRight),
            isActive(FlyControllerUp),
            isActive(FlyControllerDown)};
}

f32 GetAxis(bool positive, bool negative) {
    return static_cast<f32>(positive) - static_cast<f32>(negative);
}

} // namespace

KZGameObject3D* FlyController::GetPositionedOwner() const {
    return dynamic_cast<KZGameObject3D*>(GetOwner());
}

void FlyController::PostCreate() {
    KZ_ASSERT(GetPositionedOwner(), "Component must be attached to an KZGameObject3D.");
}

bool FlyController::HandleButton(u32 inputCode, bool pressed) {
    if (!pressed)
        return false;
    const auto isMeant = [=](KZBindingId id) {
        return gpInputBindingTable->IsButtonInBinding(inputCode, id);
    };
    mKeys = ReadKeys(isMeant);
    return mKeys != Keys() || isMeant(KZBindingId::FlyControllerEatAllGamepadButtons);
}

bool FlyController::PollInput() {
    mKeys = ReadKeys([](KZBindingId id) { return gpInputBindingTable->IsDown(id); });
    return false;
}

KZVector3 FlyController::GetMoveDirection() const {
    const KZGameObject3D* owner = GetPositionedOwner();
    const KZPlacement axes = owner && !mKeys.mLockToGlobalAxes ? owner->GetWorldPlacement() : KZPlacement();
    KZVector3 direction = axes.mForward * GetAxis(mKeys.mForward, mKeys.mBack) +
                          axes.mRight * GetAxis(mKeys.mRight, mKeys.mLeft);
    direction.z = GetAxis(mKeys.mUp, mKeys.mDown);
    return direction.GetNormalized();
}

void FlyController::Turn(f32 yaw, f32 pitch) {
    KZGameObject3D* owner = GetPositionedOwner();
    if (!owner || (yaw == 0.0f && pitch == 0.0f))
        return;
    KZPlacement& placement = owner->GetWorldPlacement();
    const KZVector3& forward = placement.mForward;
    yaw += std::atan2(forward.y, forward.x);
    pitch = KZClamp(pitch + std::atan2(forward.z, std::hypot(forward.x, forward.y)), -cSteepestPitch,
                    cSteepestPitch);
    placement.SetOrientation(
        {std::cos(yaw) * std::cos(pitch), std::sin(yaw) * std::cos(pitch), std::sin(pitch)},
        KZVector3::cUnitZ);
}

void FlyController::TurnByDevices() {
    const KZVector2 stick =
        gpInputBindingTable->GetAxisValue(KZAxisBindingId::CameraPan) * (mSensitivity * cStickSpeed);
    Turn(-stick.x, stick.y);
    if (const KZMouseState* mouse = gpDeviceManager->GetMouseState();
        mouse && gpDeviceManager->IsMouseCaptured())
        Turn(static_cast<f32>(-mouse->mDelta.mX) * mSensitivity,
             static_cast<f32>(-mouse->mDelta.mY) * mSensitivity);
}

void FlyController::Update(f32 deltaTime) {
    if (mRotationEnabled)
        TurnByDevices();
    if (KZGameObject3D* owner = GetPositionedOwner(); owner && mMovementEnabled)
        owner->SetPosition(owner->GetWorldPlacement().mPosition + GetMoveDirection() * (mSpeed * deltaTime));
    mKeys = {};
}
