#pragma once

// The renderer settings that come from the content.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzcolor.h"
#include "engine/terrainwrapper/terrainsettings.h"

struct KZAmbientOcclusionSettings : KZSerializable {
    f32 mRadius = 8.0f;
    f32 mStrength = 10.0f;
    f32 mThreshold = 0.01f;

    KZ_RECORD(KZAmbientOcclusionSettings, KZSerializable, 0, 0xAF7F950F, mRadius, mStrength, mThreshold)
};

struct KZBloomSettings : KZSerializable {
    bool mBloomEnabled = true;
    f32 mExposure = 1.0f;
    f32 mHighScale = 8.0f;
    f32 mLowScale = 0.1f;
    f32 mScale = 1.0f;
    f32 mThreshold = 0.85f;

    KZ_RECORD(KZBloomSettings, KZSerializable, 0, 0xB9321714, mBloomEnabled, mExposure, mHighScale, mLowScale,
              mScale, mThreshold)
};

struct KZShadowsSettings : KZSerializable {
    f32 mObjectsEpsilon = 0.0001f;
    f32 mObjectsViewScale = 1.0f; // has no effect
    f32 mPower = 4.0f;
    f32 mShadowFadeMulitplier = 4.0f;
    bool mShadowsEnabled = true;
    bool mWarpedShadowsEnabled = false;
    KZVector3 mWorldMax; // has no effect
    KZVector3 mWorldMin; // has no effect

    KZ_RECORD(KZShadowsSettings, KZSerializable, 0, 0xC6958BAD, mObjectsEpsilon, mObjectsViewScale, mPower,
              mShadowFadeMulitplier, mShadowsEnabled, mWarpedShadowsEnabled, mWorldMax, mWorldMin)
};

struct KZGraphicsSettings : KZSerializable {
    f32 mCameraNear = 0.0f, mCameraFar = 0.0f, mCameraHFOV = 0.0f;
    f32 mFirstPersonCameraHFOV = 0.0f;
    KZColor mClearColor;
    KZVector3 mXboxGamma{0.75f, 0.75f, 0.75f}; // has no effect
    f32 mSpecularPower = 8.0f;
    f32 mMaxLightResolution = 2.0f;
    f32 mDistortionScale = 0.02f;
    TerrainSettings mTerrainSettings;

    bool mMotionBlurEnabled = false;
    f32 mMotionBlurScale = 0.005f;
    f32 mMotionBlurMaxVelocity = 0.06f;

    bool mShowBoundingBoxesMeshes = false;
    bool mShowBoundingSpheresModels = false;
    bool mShowBoundingSpheresParticles = false;
    bool mShowBoundingSpheresTerrain = false;

    KZ_RECORD(KZGraphicsSettings, KZSerializable, 0, 0xF38AF4C4, mCameraFar, mCameraHFOV, mCameraNear,
              mClearColor, mDistortionScale, mFirstPersonCameraHFOV, mMaxLightResolution, mMotionBlurEnabled,
              mMotionBlurMaxVelocity, mMotionBlurScale, mShowBoundingBoxesMeshes, mShowBoundingSpheresModels,
              mShowBoundingSpheresParticles, mShowBoundingSpheresTerrain, mSpecularPower, mTerrainSettings,
              mXboxGamma)
};
