/*
 * Keeps an orbit as a target, a distance and two angles, and places the owner from them in Update.
 * Mouse and gamepad are polled there, while gestures arrive through HandleMessage and change the
 * same values for the next placement. Input from each source goes through Rotate, Pan and Zoom,
 * which is where the multipliers apply.
 */
#include "game/assetviewer/assetviewcameracomponent.h"

#include "engine/core/devtools/kzdebugmenu.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcheckedcast.h"

#include <cmath>

namespace {

// HandleMessage needs a branch for each type listed here, or the message stays unhandled.
constexpr MessageType cGestures[] = {MessageType::TapGesture, MessageType::DoubleTapGesture,
                                     MessageType::PanGesture, MessageType::PinchGesture};
constexpr f32 cHighestGamepadPhi = 1.4137167f; // nine tenths of a right angle

void LogGesture(const char* name, KZLogLevel level = KZLogLevel::Info) {
    KZLogPrintf(KZLogCategory::UI, level, "AssetViewCameraComponent got %s", name);
}

} // namespace

// The subscriptions end with the owner.
void AssetViewCameraComponent::PostCreate() {
    for (const MessageType type : cGestures)
        GetOwner()->Subscribe(type);
}

// The angles add up without wrapping or limits. Update only takes their sine and cosine, so full
// turns do no harm.
void AssetViewCameraComponent::Rotate(f32 theta, f32 phi) {
    mTheta += theta * mRotationMultiplier;
    mPhi += phi * mRotationMultiplier;
}

// The target moves against the motion. At azimuth 0 with a multiplier of 1, a motion of (1, 0, 0)
// moves it by (-1, 0, 0).
void AssetViewCameraComponent::Pan(const KZVector3& motion) {
    KZMatrix44 rotation;
    rotation.SetRotationFromEuler(0.0f, 0.0f, -mTheta);
    mTarget -= rotation.TransformPoint(motion) * mRotationMultiplier;
}

// Scaling by a power of two lets equal steps in and out cancel: from 50, one step gives 25 and one
// step back gives 50 again.
void AssetViewCameraComponent::Zoom(f32 steps) {
    mDistance *= std::exp2(-steps * mZoomMultiplier);
}

void AssetViewCameraComponent::ResetView() {
    mTarget = KZVector3::cZero;
    mDistance = cStartDistance;
    mTheta = 0.0f;
    mPhi = cStartPhi;
}

// Input comes before the placement, so that it shows in the same frame.
void AssetViewCameraComponent::Update(f32 deltaTime) {
    if (mMouseEnabled)
        FollowMouse(deltaTime);
    if (mGamepadEnabled)
        FollowGamepad(deltaTime);

    auto* owner = KZCheckedCast<KZGameObject3D>(GetOwner());
    if (!owner)
        return;
    // A unit vector from the target to the eye. The start values put the eye at about (0, 48.7,
    // 11.5) from the target.
    const KZVector3 toEye(std::sin(mTheta) * std::cos(mPhi), std::cos(mTheta) * std::cos(mPhi),
                          std::sin(mPhi));
    owner->SetPosition(mTarget + toEye * mDistance);
    owner->GetWorldPlacement().SetOrientation(-toEye, KZVector3::cUnitZ);
}

void AssetViewCameraComponent::FollowMouse(f32 deltaTime) {
    if (const KZMouseState* mouse = gpDeviceManager->GetMouseState();
        mouse && mouse->mIsValid && mouse->mMoved) {
        const f32 x = static_cast<f32>(mouse->mDelta.mX);
        const f32 y = static_cast<f32>(mouse->mDelta.mY);
        // A hundred units of mouse movement turn the camera by one radian.
        if (mouse->mButtons[0])
            Rotate(x * -0.01f, y * -0.01f);
        // Panning speeds up with distance. Below a distance of 4 the factor stays at 1, so that it
        // doesn't die away close to the target.
        if (mouse->mButtons[1])
            Pan(KZVector3(x, 0.0f, -y) * (std::max(mDistance * 0.25f, 1.0f) * deltaTime));
        Zoom(static_cast<f32>(mouse->mDelta.mWheel) / 1024.0f);
    }
    // Outside the movement check, so that the reset works while the mouse is still.
    if (gpInputBindingTable->WasPressed(KZBindingId::ResetCamera))
        ResetView();
}

void AssetViewCameraComponent::FollowGamepad(f32 deltaTime) {
    const KZGamepadState* pad = gpDeviceManager->GetGamepadState(0);
    if (!pad || !pad->mIsConnected)
        return;
    const KZInputBindingTable& bindings = *gpInputBindingTable;

    const KZVector2 turn = bindings.GetAxisValue(KZAxisBindingId::CameraRot) * (2.0f * deltaTime);
    Rotate(turn.x, -turn.y);
    // Runs even when the stick is at rest, so with a pad connected it also caps an elevation that
    // came from the mouse or a gesture.
    mPhi = std::min(mPhi, cHighestGamepadPhi);

    if (bindings.WasPressed(KZBindingId::CameraZoomIn))
        Zoom(4.0f * deltaTime);
    if (bindings.WasPressed(KZBindingId::CameraZoomOut))
        Zoom(-4.0f * deltaTime);

    const KZVector2 pan = bindings.GetAxisValue(KZAxisBindingId::CameraPan);
    Pan(KZVector3(pan.x, pan.y, 0.0f) * (std::max(mDistance * 0.5f, 1.0f) * deltaTime));

    if (bindings.WasPressed(KZBindingId::CameraReset))
        ResetView();
}

// While the debug menu is open, gestures are left unhandled, and AssetViewMode uses the tap
// instead.
void AssetViewCameraComponent::HandleMessage(KZMessage* message) {
    if (gpDebugMenu && gpDebugMenu->IsOpen())
        return;
    if (message->mType == MessageType::TapGesture) {
        LogGesture("TapGesture");
    } else if (message->mType == MessageType::DoubleTapGesture) {
        LogGesture("DoubleTapGesture");
    } else if (const auto* pan = KZRead<MessageType::PanGesture>(message)) {
        FollowPanGesture(*pan);
    } else if (const auto* pinch = KZRead<MessageType::PinchGesture>(message)) {
        Zoom(pinch->mScaleVelocity * 0.05f);
        LogGesture("PinchGesture");
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Verbose, "Scale: (%f), ScaleVel: (%f)",
                    static_cast<f64>(pinch->mScale), static_cast<f64>(pinch->mScaleVelocity));
    } else {
        return;
    }
    message->SetHandled();
}

// One finger turns the camera, and more than one move its target.
void AssetViewCameraComponent::FollowPanGesture(const KZMessageData_ContinuousGestureEvent& gesture) {
    LogGesture("PanGesture", KZLogLevel::Verbose);
    KZLogPrintf(KZLogCategory::UI, KZLogLevel::Verbose, "Delta: (%f, %f), Vel: (%f, %f)",
                static_cast<f64>(gesture.mTranslationInView.x),
                static_cast<f64>(gesture.mTranslationInView.y), static_cast<f64>(gesture.mVelocityInView.x),
                static_cast<f64>(gesture.mVelocityInView.y));
    // The step comes from the velocity: 1000 units turn the camera by 0.1 radians per message.
    const KZVector2 motion = gesture.mVelocityInView * 0.0001f;
    if (gesture.mLocation.size() == 1) {
        Rotate(-motion.x, -motion.y);
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Verbose, "Theta: %f, Phi: %f", static_cast<f64>(mTheta),
                    static_cast<f64>(mPhi));
    } else if (gesture.mLocation.size() > 1) {
        Pan(KZVector3(motion.x, -motion.y, 0.0f) * mDistance);
    }
}
