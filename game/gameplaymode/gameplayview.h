#pragma once

// The cameras of a mission: the player's own, the one that flies along curves, and the small picture of the
// opponent's level. It also places the listener for positional sound. Create it once the settings have loaded.

#include "game/camera/gameplaymodecameracomponent.h"
#include "game/gameplaymode/flythrough.h"

class GameWorld;
struct MissionDescription;

class GameplayView {
public:
    GameplayView();
    ~GameplayView();

    KZGameCamera* GetMainCamera() const { return mMainCamera; }
    GameplayModeCameraComponent* GetCameraComponent() const { return mCameraComponent; }

    // Puts the camera at the level's start position. The mission may be null, here and below.
    void EnterLevel(const GameWorld& world, const MissionDescription* mission);
    // Call it late in each frame. The camera follows the focus point if the options say so.
    void Update(const GameWorld* world, const MissionDescription* mission, const KZVector3& focusPoint,
                f32 deltaTime);

    bool StartFlythrough(const FollowCurveEvent& event);
    bool IsFlying() const { return mFlythrough.IsRunning(); }
    // Returns true when the flight is over.
    bool UpdateFlythrough(f32 deltaTime) { return IsFlying() && mFlythrough.Update(deltaTime); }
    void EndFlythrough();

    // Both return the new state: whether the picture is shown, and whether it is small.
    bool TogglePictureInPicture();
    bool TogglePictureInPictureSize();

private:
    void ApplyActionSettings(const GameWorld& world, const MissionDescription* mission);
    void PlacePictureInPicture(const GameWorld& world);
    void ResizePictureInPicture(f32 deltaTime);
    void UpdateAudioListener(const KZVector3& focusPoint) const;

    KZGameCamera* mMainCamera;
    KZGameCamera* mPipCamera;
    KZGameCamera* mCameraRig;
    GameplayModeCameraComponent* mCameraComponent;
    CurveEditor* mCurveEditor;
    Flythrough mFlythrough;
    CameraActionSettings mActionSettings;

    f32 mPipGrowth;                          // from 0 for the smallest picture to 1 for the largest
    static inline bool sPipMinimised = true; // The player's choice lasts from one mission to the next.
};
