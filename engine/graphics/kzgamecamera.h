#pragma once

// The camera through which the world is seen. Its world placement is the viewpoint. In view space, x points
// right, y forward and z up. On the screen, both axes run from -1 to 1 with y pointing up, and depth runs
// from 0 (near) to 1 (far).
//
// A camera reads the engine's settings, so create one only after the mode's assets have loaded.

#include "engine/core/kzgameobject3d.h"
#include "engine/math/kzshapes.h"

class KZGameCamera : public KZGameObject3D {
public:
    KZGameCamera();

    KZMatrix44 GetViewMatrix();
    KZMatrix44 GetViewProjectionMatrix();
    KZMatrix44 GetInverseViewProjectionMatrix();
    const KZMatrix44& GetProjection() const { return mProjection; }
    // Returns the projection for objects close to the camera, which has its own field of view.
    const KZMatrix44& GetFirstPersonProjection() const { return mFirstPersonProjection; }
    const KZFrustum& GetFrustum() const { return mFrustum; } // as of the last Update or change of the window

    // Returns true if the point is on the screen. x and y are written either way.
    bool WorldToScreen(const KZVector3& point, KZVector3& out);
    KZVector3 ScreenToWorld(const KZVector2& screen, f32 depth);

    f32 GetAspectRatio() const { return mAspectRatio; }
    void SetAspectRatio(f32 aspectRatio);
    f32 GetFieldOfView() const { return mFieldOfView; }
    void SetFieldOfView(f32 degrees) { mFieldOfView = degrees; } // takes effect at the next Update
    // Takes the field of view as made for 16:9. A wider screen then shows more at its sides instead of less at its top and
    // bottom.
    void KeepHeightOnWideScreens() { mKeepsHeight = true; }
    void RebuildProjection();

    // Posts a CameraMove message, which asks the camera's controller to move there from the next Update on.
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
    // The horizontal field of view in degrees. KZGetVerticalHalfAngle gives half the vertical angle.
    f32 mFieldOfView;
    bool mKeepsHeight = false;
    KZVector3 mMoveTarget;
    KZVector3 mPendingMoveTarget;
    bool mMovePending = false;

    KZ_CLASS(KZGameCamera, KZGameObject3D)
};

// The option `freecamera` sets this to false.
inline bool gCameraFollowsReticle = true;
