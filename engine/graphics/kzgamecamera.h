#pragma once

// The eye through which the world is seen: its world placement. The view has x to the right, y along the
// eye's forward axis and z up; on the screen both axes run from -1 to 1, y upwards, and depth from 0 (near)
// to 1 (far).
//
// A camera reads the engine's settings: make one only once the mode's assets have loaded.

#include "engine/core/kzgameobject3d.h"
#include "engine/math/kzshapes.h"

class KZGameCamera : public KZGameObject3D {
public:
    KZGameCamera();

    KZMatrix44 GetViewMatrix();
    KZMatrix44 GetViewProjectionMatrix();
    KZMatrix44 GetInverseViewProjectionMatrix();
    const KZMatrix44& GetProjection() const { return mProjection; }
    // For what is drawn close to the eye, with a field of view of its own.
    const KZMatrix44& GetFirstPersonProjection() const { return mFirstPersonProjection; }
    const KZFrustum& GetFrustum() const { return mFrustum; } // as of the last Update

    // Whether the point is on the screen. x and y are written in any case.
    bool WorldToScreen(const KZVector3& point, KZVector3& out);
    KZVector3 ScreenToWorld(const KZVector2& screen, f32 depth);

    f32 GetAspectRatio() const { return mAspectRatio; }
    void SetAspectRatio(f32 aspectRatio);
    f32 GetFieldOfView() const { return mFieldOfView; }
    void SetFieldOfView(f32 degrees) { mFieldOfView = degrees; } // counts from the next Update on
    void RebuildProjection();

    // Asks whoever steers the camera to go there, from the next Update on.
    void MoveTo(const KZVector3& position);
    const KZVector3& GetMoveTarget() const { return mMoveTarget; }

    void Initialize() override;
    void HandleMessage(KZMessage* message) override;
    void Update(f32 deltaTime) override;

private:
    KZMatrix44 mProjection;
    KZMatrix44 mFirstPersonProjection;
    KZFrustum mFrustum;
    f32 mAspectRatio;
    f32 mFieldOfView; // degrees across the screen; half the angle from top to bottom is this by the aspect
                      // ratio
    KZVector3 mMoveTarget;
    KZVector3 mPendingMoveTarget;
    bool mMovePending = false;

    KZ_CLASS(KZGameCamera, KZGameObject3D)
};

// False with the option `freecamera`.
inline bool gCameraFollowsReticle = true;
