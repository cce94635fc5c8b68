#include "game/camera/editormodecameracomponent.h"

#include "engine/core/devtools/kzdebugmenu.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/deviceio/kzusermanager.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "game/camera/heldkeys.h"

namespace {

constexpr f32 cMaxMousePitch = 1.57f;
constexpr f32 cMaxGamepadPitch = 1.4137167f;
constexpr MessageType cGestures[] = {MessageType::TapGesture, MessageType::DoubleTapGesture,
                                     MessageType::PanGesture, MessageType::PinchGesture};

} // namespace

EditorModeCameraComponent::~EditorModeCameraComponent() {
    if (!mSubscribeGestures)
        return;
    for (const MessageType type : cGestures)
        gpMessageManager->Unsubscribe(GetOwnerHandle(), type);
}

void EditorModeCameraComponent::PostCreate() {
    if (!mSubscribeGestures)
        return;
    for (const MessageType type : cGestures)
        GetOwner()->Subscribe(type);
}

void EditorModeCameraComponent::MovePivot(const KZVector3& direction, f32 shareOfDistance, f32 factor) {
    KZMatrix44 rotation;
    rotation.SetRotationFromEuler(0.0f, 0.0f, -mYaw);
    const f32 step = std::max(mDistance * shareOfDistance * mMoveSpeed, mMoveSpeed) * factor;
    mPivot -= rotation.TransformPoint(direction) * step;
}

void EditorModeCameraComponent::Zoom(f32 amount) {
    mDistance *= std::pow(0.5f, amount * mZoomSpeed);
}

void EditorModeCameraComponent::ReadMouse() {
    const KZMouseState* mouse = gpDeviceManager->GetMouseState();
    if (!mouse || !mouse->mIsValid || !mouse->mMoved)
        return;
    if (mouse->mButtons[1]) {
        mYaw += static_cast<f32>(mouse->mDelta.mX) * 0.01f * mMoveSpeed;
        mPitch += static_cast<f32>(mouse->mDelta.mY) * 0.01f * mMoveSpeed;
        mPitch = KZClamp(mPitch, -cMaxMousePitch, cMaxMousePitch);
    }
    if (gpDeviceManager->IsCursorInClientArea())
        Zoom(static_cast<f32>(mouse->mDelta.mWheel) / 1024.0f);
}

void EditorModeCameraComponent::ReadKeyboard(f32 deltaTime) {
    using enum ScanCode;
    MovePivot({GetKeyAxis({D}, {A}), GetKeyAxis({W}, {S}), GetKeyAxis({Q}, {E})}, 0.4f, deltaTime);
}

void EditorModeCameraComponent::ReadGamepad(f32 deltaTime) {
    const KZGamepadState* pad = gpDeviceManager->GetGamepadState(0);
    if (!pad || !pad->mIsConnected)
        return;
    const KZInputBindingTable& bindings = *gpInputBindingTable;
    const KZVector2 turn =
        bindings.GetAxisValue(KZAxisBindingId::CameraRot) * (2.0f * deltaTime * mMoveSpeed);
    mYaw += turn.x;
    mPitch = std::min(mPitch - turn.y, cMaxGamepadPitch);

    const i32 zoom =
        bindings.WasPressed(KZBindingId::CameraZoomIn) - bindings.WasPressed(KZBindingId::CameraZoomOut);
    Zoom(static_cast<f32>(zoom) * deltaTime * 4.0f);
    const KZVector2 pan = bindings.GetAxisValue(KZAxisBindingId::CameraPan);
    MovePivot({pan.x, pan.y, 0.0f}, 0.5f, deltaTime);

    if (bindings.WasPressed(KZBindingId::CameraReset)) {
        mPivot = {};
        mDistance = cStartDistance;
        mYaw = cStartYaw;
        mPitch = 0.0f;
    }
}

void EditorModeCameraComponent::Update(f32 deltaTime) {
    if (!gpUserManager->GetUser(0))
        return;
    if (mMouseKeyboardEnabled) {
        ReadMouse();
        ReadKeyboard(deltaTime);
    }
    if (mGamepadEnabled)
        ReadGamepad(deltaTime);

    const KZVector3 toEye =
        KZVector3(std::sin(mYaw) * std::cos(mPitch), std::cos(mYaw) * std::cos(mPitch), std::sin(mPitch))
            .GetNormalized();
    auto* camera = static_cast<KZGameObject3D*>(GetOwner());
    camera->SetPosition(mPivot + toEye * mDistance);
    camera->GetWorldPlacement().SetOrientation(-toEye, KZVector3::cUnitZ);
}

void EditorModeCameraComponent::HandleMessage(KZMessage* message) {
    if (gpDebugMenu && gpDebugMenu->IsOpen())
        return;
    constexpr KZLogCategory cLog = KZLogCategory::UI;
    if (message->mType == MessageType::TapGesture) {
        KZLogPrintf(cLog, KZLogLevel::Info, "EditorModeCameraComponent got TapGesture");
    } else if (message->mType == MessageType::DoubleTapGesture) {
        KZLogPrintf(cLog, KZLogLevel::Info, "EditorModeCameraComponent got DoubleTapGesture");
    } else if (const auto* pan = KZRead<MessageType::PanGesture>(message)) {
        const KZVector2& velocity = pan->mVelocityInView;
        KZLogPrintf(cLog, KZLogLevel::Verbose, "EditorModeCameraComponent got PanGesture");
        KZLogPrintf(cLog, KZLogLevel::Verbose, "Delta: (%f, %f), Vel: (%f, %f)", pan->mTranslationInView.x,
                    pan->mTranslationInView.y, velocity.x, velocity.y);
        if (pan->mLocation.size() == 1) {
            mYaw -= velocity.x * 0.0001f * mMoveSpeed;
            mPitch -= velocity.y * 0.0001f * mMoveSpeed;
            KZLogPrintf(cLog, KZLogLevel::Verbose, "Theta: %f, Phi: %f", mYaw, mPitch);
        } else if (pan->mLocation.size() >= 2) {
            MovePivot({velocity.x, -velocity.y, 0.0f}, 0.0001f, 1.0f);
        }
    } else if (const auto* pinch = KZRead<MessageType::PinchGesture>(message)) {
        KZLogPrintf(cLog, KZLogLevel::Info, "EditorModeCameraComponent got PinchGesture");
        Zoom(pinch->mScaleVelocity * 0.05f);
        KZLogPrintf(cLog, KZLogLevel::Verbose, "Scale: (%f), ScaleVel: (%f)", pinch->mScale,
                    pinch->mScaleVelocity);
    } else {
        return;
    }
    message->SetHandled();
}
