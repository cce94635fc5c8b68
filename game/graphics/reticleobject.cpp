/*
 * Samples the devices, turns the sample into a velocity and copies the selected look into the
 * drawable. ReadInput stores the sample in mInput, and Update passes it to Move and then clears
 * it, so each sample counts once. Move also depends on the view from SetCameraView, which must
 * therefore be current before Update. The velocity is never applied here: the position changes
 * only through Place.
 */
#include "game/graphics/reticleobject.h"

#include "engine/core/devtools/kzdebugmenu.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputbindingtable.h"
#include "engine/graphics/kzgraphicsassets.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/graphics/reticledrawable.h"

namespace {

constexpr u32 cMouseAndKeyboard = cMouseDevice | cKeyboardDevice;

} // namespace

ReticleObject::ReticleObject() : mDrawable(KZCreate<ReticleDrawable>()) {}

ReticleObject::~ReticleObject() {
    gpObjectManager->AddToDeleteList(mDrawable);
}

// The position, state, look index and device mask survive a reset.
void ReticleObject::Reset() {
    SetCameraView(KZVector3::cUnitX, 0.0f, 1.0f);
    mVelocity = {};
    mInput = {};
    mMouseEnabled = true;
}

void ReticleObject::SetReticleSettings(u8 settingsIndex, bool isLocal) {
    mReticleSettingsIndex = settingsIndex;
    mDrawable->mIsLocal = isLocal;
}

void ReticleObject::Place(const KZVector3& position, ReticleState state) {
    mPosition = position;
    mState = state;
}

void ReticleObject::SetCameraView(const KZVector3& right, f32 pitch, f32 zoom) {
    mRight = right;
    mPitch = pitch;
    mZoom = zoom;
}

void ReticleObject::ReadInput() {
    if (!gpDeviceManager)
        return;
    // Starting from zero keeps an invalid mouse or an open debug menu from leaving old values
    // behind.
    mInput = {};
    // Both bits are required: a mask with the keyboard but not the mouse gets neither mouse
    // movement nor panning.
    if ((mDeviceMask & cMouseAndKeyboard) == cMouseAndKeyboard) {
        if (const KZMouseState* mouse = gpDeviceManager->GetMouseState();
            mMouseEnabled && mouse && mouse->mIsValid)
            mInput.mMouseMovement = {static_cast<f32>(mouse->mDelta.mX), static_cast<f32>(mouse->mDelta.mY)};
        // Yields numbers, so that opposite keys held together cancel out.
        const auto isDown = [this](KZBindingId id) {
            return gpInputBindingTable->IsDown(id, mDeviceMask) ? 1.0f : 0.0f;
        };
        if (!gpDebugMenu || !gpDebugMenu->IsOpen()) {
            using enum KZBindingId;
            mInput.mPan = {isDown(GameplayCameraPanRight) - isDown(GameplayCameraPanLeft),
                           isDown(GameplayCameraPanForward) - isDown(GameplayCameraPanBackward)};
        }
    }
    mInput.mStick = gpDeviceManager->GetStick(mDeviceMask, 0, cStickDeadZone);
}

void ReticleObject::Move(const Input& input, const GameCameraSettings& settings, f32 deltaTime) {
    // A zero would break the division below, and the upper limit keeps one long frame from having
    // a large effect.
    deltaTime = deltaTime == 0.0f ? 0.001f : std::min(deltaTime, 0.1f);
    // The speed follows the camera, so that the reticle crosses the screen equally fast at every zoom.
    const f32 reference =
        std::tan(settings.mCameraActionSettings.mMaxZoomOutSettings.mPitch * cDegreesToRadians);
    // The ratio is 1 at the pitch of the farthest zoom. If that pitch is 45 degrees, a camera
    // pitch of 60 gives about 1.73.
    const f32 pitchRatio = reference == 0.0f ? 1.0f : std::tan(mPitch * cDegreesToRadians) / reference;
    const f32 zoomFactor = (mZoom * settings.mZoomSpeedUp + 1.0f) * pitchRatio;

    // The mouse reports a distance for the frame, so dividing by the time gives a speed. Its y
    // axis points down, while the target's points forward, hence the minus sign.
    KZVector2 target = KZVector2(input.mMouseMovement.x, -input.mMouseMovement.y) *
                       (settings.mMouseSpeedMultiplier / deltaTime);
    // A tilted stick replaces the keys, but either one adds to the mouse.
    if (const f32 tilt = input.mStick.Length(); tilt > 0.0f) {
        const f32 linear = settings.mControllerResponseLinear;
        // Mixes a power curve with a straight line. A tilt of 0.5 with exponent 2 and a linear
        // part of 0.2 gives 0.25 * 0.8 + 0.2 * 0.5 = 0.3 of the maximum speed.
        const f32 response =
            std::pow(tilt, settings.mControllerResponseExponent) * (1 - linear) + linear * tilt;
        target += input.mStick.GetNormalized() * (response * settings.mSpeedMax);
    } else {
        target += input.mPan * settings.mAcceleration;
    }

    const KZVector3 forward = KZVector3::cUnitZ.Cross(mRight).GetNormalized();
    // The power makes the smoothing independent of the frame rate: two frames of 0.05 seconds keep
    // the same share of the old velocity as one of 0.1.
    const f32 kept = std::pow(settings.mMouseSpeedSmoothing, deltaTime);
    mVelocity = kept * mVelocity + (1 - kept) * zoomFactor * (target.x * mRight + target.y * forward);
}

void ReticleObject::Update(f32 deltaTime) {
    Move(mInput, GetGameSettings().mGameCameraSettings, deltaTime);
    // Without a new sample the next update aims at zero, so the velocity fades out.
    mInput = {};
}

const ReticleSettings* ReticleObject::FindLook() const {
    const auto& looks = GetGameSettings().mReticleSettingsArray;
    return mReticleSettingsIndex < looks.size() ? looks[mReticleSettingsIndex].Get() : nullptr;
}

f32 ReticleObject::GetRadius() const {
    const ReticleSettings* look = FindLook();
    return look ? look->mReticleRadius : 0.0f;
}

void ReticleObject::SubmitVisualComponents() {
    KZGameObject::SubmitVisualComponents();
    if (!IsVisible())
        return;
    const ReticleSettings* found = FindLook();
    if (!found) {
        KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Warning,
                    "ReticleObject::Render(): mReticleSettingsIndex %d greater than max value allowed of %d",
                    mReticleSettingsIndex,
                    static_cast<int>(GetGameSettings().mReticleSettingsArray.size()) - 1);
        return;
    }

    const ReticleSettings& look = *found;
    // The other player's state comes over the network, and may be anything.
    if (mState <= ReticleState::UsableOccupied) {
        const auto getTexture = [&](u32 layer) {
            const KZTextureAsset* asset = look.GetTexture(mState, layer);
            return asset ? asset->GetTexture() : nullptr;
        };
        // Null is assigned too, so a layer without a texture vanishes. For an unknown state both
        // layers keep their previous textures.
        mDrawable->mTexture1 = getTexture(0);
        mDrawable->mTexture2 = getTexture(1);
    }
    mDrawable->mPosition = mPosition;
    mDrawable->mRadius = look.mReticleRadius;
    mDrawable->mHeight = look.mReticleHeight;
    mDrawable->mFadeStartHeightRatio = look.mFadeStartHeightRatio;
    mDrawable->mRotationSpeed1 = look.mRotationSpeed1;
    mDrawable->mRotationSpeed2 = look.mRotationSpeed2;
    // This comes last because Submit reads the members set above.
    mDrawable->Submit();
}
