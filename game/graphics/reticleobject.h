#pragma once

// A player's cursor on the map. It turns mouse, keys and stick into a smoothed velocity, and draws itself in the
// look that the game settings give its state. It does not move by itself. In every frame the gameplay mode calls
// SetCameraView and ReadInput, and after the object's update it reads the velocity and calls Place.

#include "engine/core/kzgameobject.h"
#include "game/graphics/markersettings.h"

struct GameCameraSettings;
class ReticleDrawable;

class ReticleObject : public KZGameObject {
public:
    // What the player asks for in one frame.
    struct Input {
        KZVector2 mMouseMovement; // right and down
        KZVector2 mPan;           // right and forward, each -1, 0 or 1
        KZVector2 mStick;         // right and forward
    };

    ReticleObject();
    ~ReticleObject() override;

    // The index into the game settings' list of looks.
    void SetReticleSettings(u8 settingsIndex, bool isLocal);
    void Place(const KZVector3& position, ReticleState state);
    const KZVector3& GetPosition() const { return mPosition; }
    ReticleState GetState() const { return mState; }
    // How far it reaches on the ground, or 0 without a look.
    f32 GetRadius() const;

    // Bits 1, 2, 4 and 8 are the pads, 16 is the keyboard and 32 the mouse.
    void SetInputDevices(u32 deviceMask) { mDeviceMask = deviceMask; }
    u32 GetInputDevices() const { return mDeviceMask; }
    // The camera's right direction on the ground, its pitch in degrees and its zoom.
    void SetCameraView(const KZVector3& right, f32 pitch, f32 zoom);
    void ReadInput();
    // Moves the reticle by one frame. Update calls this with the sampled input and the game's settings.
    void Move(const Input& input, const GameCameraSettings& settings, f32 deltaTime);
    const KZVector3& GetVelocity() const { return mVelocity; }

    // The gameplay mode sets these.
    u32 mPlayerId = 0;
    u32 mPlayerPermissions = 0; // the player's bit
    KZSafePtr<KZGameObject> mPointedObject;
    bool mMouseEnabled = true;

    void Reset() override;
    void Update(f32 deltaTime) override;
    void SubmitVisualComponents() override;

private:
    // Returns null for an index that the game settings do not have.
    const ReticleSettings* FindLook() const;

    KZSafePtr<ReticleDrawable> mDrawable;
    KZVector3 mPosition;
    ReticleState mState = ReticleState::Inactive;
    u8 mReticleSettingsIndex = 0;

    u32 mDeviceMask = 0;
    Input mInput;
    KZVector3 mRight = KZVector3::cUnitX;
    f32 mPitch = 0.0f;
    f32 mZoom = 1.0f;
    KZVector3 mVelocity;

    KZ_CLASS(ReticleObject, KZGameObject)
};
