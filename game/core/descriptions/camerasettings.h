#pragma once

// How the game camera moves and zooms, in general and for one mission.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"

struct CameraZoomSettings : KZSerializable {
    f32 mCameraHeight = 400.0f;
    f32 mFOV = 60.0f;
    f32 mPitch = 60.0f;

    KZ_RECORD(CameraZoomSettings, KZSerializable, 0, 0x4706FB49, mCameraHeight, mFOV, mPitch)
};

struct CameraActionSettings : KZSerializable {
    KZVector3 mInitialCameraPosition;
    KZArray<f32> mRotateAngles;
    f32 mMinXBound = -1000.0f;
    f32 mMinYBound = -1000.0f;
    f32 mMinZBound = 0.0f;
    f32 mMaxXBound = 1000.0f;
    f32 mMaxYBound = 1000.0f;
    f32 mMaxZBound = 100.0f;

    CameraZoomSettings mMaxZoomInSettings, mIntermediateZoomSettings, mMaxZoomOutSettings;

    // The camera of each player's picture-in-picture view.
    KZVector3 mHostPIPCameraPosition;
    KZVector3 mHostPIPCameraForward{0.0f, 1.0f, 0.0f};
    KZVector3 mHostPIPCameraRight{1.0f, 0.0f, 0.0f};
    KZVector3 mClientPIPCameraPosition; // has no effect
    KZVector3 mClientPIPCameraForward{0.0f, 1.0f, 0.0f};
    KZVector3 mClientPIPCameraRight{1.0f, 0.0f, 0.0f};

    KZ_RECORD(CameraActionSettings, KZSerializable, 1, 0x5A1037CA, mClientPIPCameraForward,
              mClientPIPCameraPosition, mClientPIPCameraRight, mHostPIPCameraForward, mHostPIPCameraPosition,
              mHostPIPCameraRight, mInitialCameraPosition, mIntermediateZoomSettings, mMaxXBound, mMaxYBound,
              mMaxZBound, mMaxZoomInSettings, mMaxZoomOutSettings, mMinXBound, mMinYBound, mMinZBound,
              mRotateAngles)
};

struct GameCameraSettings : KZSerializable {
    CameraActionSettings mCameraActionSettings;
    f32 mAcceleration = 0.0f;
    f32 mDrag = 0.0f; // has no effect
    f32 mSpeedMax = 0.0f;
    f32 mRotateSpeedMultiplier = 0.0f;

    f32 mMouseSpeedMultiplier = 0.0f;
    f32 mMouseSpeedSmoothing = 0.0f;
    f32 mControllerResponseLinear = 0.0f, mControllerResponseExponent = 0.0f;
    f32 mDeadZone = 0.0f;

    f32 mZoomIncrement = 0.0f;
    f32 mZoomSpeedUp = 0.0f;
    f32 mZoomDragAdjust = 0.0f; // has no effect
    f32 mZoomInterpolationSpeedMultiplier = 0.0f;

    // The rectangle of the picture-in-picture view.
    f32 mPIPX = 0.0f, mPIPY = 0.0f, mPIPWidth = 0.0f, mPIPHeight = 0.0f;
    f32 mPIPMinWidth = 0.0f, mPIPMinHeight = 0.0f, mPIPMaxWidth = 0.0f, mPIPMaxHeight = 0.0f;
    f32 mPIPSizeChangeTime = 0.0f;

    bool mTestConstantLookAt = false;     // has no effect
    bool mTestFOVzoom = false;            // has no effect
    bool mTestSmoothDeceleration = false; // has no effect
    bool mTestZfromT = false;             // has no effect

    KZ_RECORD(GameCameraSettings, KZSerializable, 3, 0x6D415C8F, mAcceleration, mCameraActionSettings,
              mControllerResponseExponent, mControllerResponseLinear, mDeadZone, mDrag, mMouseSpeedMultiplier,
              mMouseSpeedSmoothing, mPIPHeight, mPIPMaxHeight, mPIPMaxWidth, mPIPMinHeight, mPIPMinWidth,
              mPIPSizeChangeTime, mPIPWidth, mPIPX, mPIPY, mRotateSpeedMultiplier, mSpeedMax,
              mTestConstantLookAt, mTestFOVzoom, mTestSmoothDeceleration, mTestZfromT, mZoomDragAdjust,
              mZoomIncrement, mZoomInterpolationSpeedMultiplier, mZoomSpeedUp)
};

struct MissionCameraSettings : KZSerializable {
    CameraActionSettings mCameraActionSettings;
    bool mEnabled = false;

    KZ_RECORD(MissionCameraSettings, KZSerializable, 3, 0x2895C0BA, mCameraActionSettings, mEnabled)
};
