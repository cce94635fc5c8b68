#include "engine/graphics/kzgamecamera.h"

#include "engine/graphics/kzenginesettings.h"
#include "engine/core/kzglobalsettings.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/kzviewangle.h"
#include "engine/messages/kzpost.h"

#include <cmath>

namespace {

KZMatrix44 MakeProjection(f32 fieldOfView, f32 aspectRatio, f32 nearDistance, f32 farDistance) {
    const f32 vertical =
        1.0f / std::tan(KZGetVerticalHalfAngle(fieldOfView, aspectRatio) * cDegreesToRadians);
    const f32 depth = farDistance / (farDistance - nearDistance);
    return KZMatrix44(vertical / aspectRatio, 0, 0, 0, //
                      0, 0, depth, 1,                  //
                      0, vertical, 0, 0,               //
                      0, 0, -nearDistance * depth, 0);
}

const KZGraphicsSettings& GetSettings() {
    static const KZGraphicsSettings cDefaults;
    const KZEngineSettings* settings =
        gGlobalSettings ? gGlobalSettings.load()->GetEngineSettings() : nullptr;
    return settings ? settings->mGraphicsSettings : cDefaults;
}

} // namespace

KZGameCamera::KZGameCamera()
    : mAspectRatio(gpGraphicsManager ? gpGraphicsManager->GetAspectRatio() : 1.0f),
      mFieldOfView(GetSettings().mCameraHFOV) {
    RebuildProjection();
}

void KZGameCamera::Initialize() {
    Subscribe(MessageType::WindowResized);
}

KZMatrix44 KZGameCamera::GetViewMatrix() {
    KZPlacement placement;
    GetPlacement(placement);
    return placement.GetViewMatrix();
}

KZMatrix44 KZGameCamera::GetViewProjectionMatrix() {
    return GetViewMatrix() * mProjection;
}

KZMatrix44 KZGameCamera::GetInverseViewProjectionMatrix() {
    return XMMatrixInverse(GetViewProjectionMatrix());
}

bool KZGameCamera::WorldToScreen(const KZVector3& point, KZVector3& out) {
    const KZVector4 clip = GetViewProjectionMatrix().Transform(KZVector4(point, 1.0f));
    out.x = clip.x / clip.w;
    out.y = clip.y / clip.w;
    return clip.z >= 0.0f && std::abs(out.x) <= 1.0f && std::abs(out.y) <= 1.0f;
}

KZVector3 KZGameCamera::ScreenToWorld(const KZVector2& screen, f32 depth) {
    return GetInverseViewProjectionMatrix().TransformCoord({screen.x, screen.y, depth});
}

void KZGameCamera::SetAspectRatio(f32 aspectRatio) {
    mAspectRatio = aspectRatio;
    RebuildProjection();
}

void KZGameCamera::RebuildProjection() {
    // A screen wider than 32:9 would see too far.
    const f32 widening = mKeepsHeight ? KZClamp(mAspectRatio * 9.0f / 16.0f, 1.0f, 2.0f) : 1.0f;
    const KZGraphicsSettings& settings = GetSettings();
    mProjection =
        MakeProjection(mFieldOfView * widening, mAspectRatio, settings.mCameraNear, settings.mCameraFar);
    mFirstPersonProjection = MakeProjection(settings.mFirstPersonCameraHFOV, mAspectRatio,
                                            settings.mCameraNear, settings.mCameraFar);
    mFrustum.SetFromMatrix(GetViewProjectionMatrix());
}

void KZGameCamera::MoveTo(const KZVector3& position) {
    KZPostDelayed<MessageType::CameraMove>(cNextUpdate, GetHandle(), GetHandle(), position);
}

void KZGameCamera::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::WindowResized) {
        const auto* data = KZRead<MessageType::WindowResized>(message);
        if (data && std::get<1>(*data) != 0)
            SetAspectRatio(static_cast<f32>(std::get<0>(*data)) / static_cast<f32>(std::get<1>(*data)));
    } else if (message->mType == MessageType::CameraMove) {
        if (const auto* data = KZRead<MessageType::CameraMove>(message)) {
            mPendingMoveTarget = *data;
            mMovePending = true;
        }
        message->SetHandled();
    }
    if (!message->IsHandled())
        KZGameObject3D::HandleMessage(message);
}

void KZGameCamera::Update(f32 deltaTime) {
    KZGameObject3D::Update(deltaTime);
    RebuildProjection();
    if (mMovePending) {
        mMoveTarget = mPendingMoveTarget;
        mMovePending = false;
    }
}
