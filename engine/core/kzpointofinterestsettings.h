/*
 * Plain data records that share their fields through inheritance. A point of interest has a world
 * position and audio emitters, a placement adds a rotation, and the lights, particle systems and
 * single objects build on that. Code that holds a placement calls the virtual GetTransform to get
 * the orientation that must come before mRotation. Each KZ_RECORD names the direct base and only
 * the fields which that struct adds, so keep the list in step with the declarations.
 */
#pragma once

// Records for the things placed in a level: sounds, lights, particle effects and single models.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzcolor.h"
#include "engine/math/kzmatrix44.h"

struct KZAudioEmitterSettings : KZSerializable {
    KZString mCueName;
    f32 mMaxDist = 0.0f;
    f32 mMinDist = 0.0f;
    f32 mVolume = 0.0f;

    KZ_RECORD(KZAudioEmitterSettings, KZSerializable, 0, 0xF6473694, mCueName, mMaxDist, mMinDist, mVolume)
};

struct KZPointOfInterestSettings : KZSerializable {
    KZArray<KZAudioEmitterSettings> mAudioEmitterSettings;
    KZVector3 mWorldPosition;

    KZ_RECORD(KZPointOfInterestSettings, KZSerializable, 0, 0x36E64CE9, mAudioEmitterSettings, mWorldPosition)
};

struct KZPlacementOfInterestSettings : KZPointOfInterestSettings {
    KZVector3 mRotation;

    // Returns the object's orientation before its rotation is applied.
    virtual KZMatrix44 GetTransform() const { return {}; }

    KZ_RECORD(KZPlacementOfInterestSettings, KZPointOfInterestSettings, 0, 0x419E9FED, mRotation)
};

// This derives from the point of interest and not from the placement, so a cue has neither a
// rotation nor a GetTransform.
struct KZPlacedAudioCueSettings : KZPointOfInterestSettings {
    KZString mName;

    KZ_RECORD(KZPlacedAudioCueSettings, KZPointOfInterestSettings, 0, 0xE07394F5, mName)
};

struct KZPlacedSingleObjectSettings : KZPlacementOfInterestSettings {
    KZString mModelFileName;
    KZVector3 mScale;

    KZ_RECORD(KZPlacedSingleObjectSettings, KZPlacementOfInterestSettings, 0, 0xD8388235, mModelFileName,
              mScale)
};

struct KZPlacedParticleSystemSettings : KZPlacementOfInterestSettings {
    f32 mMaxSpawnDelay = 0.0f;
    f32 mMinSpawnDelay = 0.0f;
    KZString mParticleEffectName;
    bool mRadiusVisible = false;
    bool mRepeatEffect = false;
    f32 mScale = 0.0f;
    f32 mSpawnRadius = 0.0f;

    // An effect emits along its Y axis, which therefore points up.
    KZMatrix44 GetTransform() const override { return {1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1}; }

    KZ_RECORD(KZPlacedParticleSystemSettings, KZPlacementOfInterestSettings, 0, 0x77FE726D, mMaxSpawnDelay,
              mMinSpawnDelay, mParticleEffectName, mRadiusVisible, mRepeatEffect, mScale, mSpawnRadius)
};

struct KZPlacedLightSettings : KZPlacementOfInterestSettings {
    KZColor mColor;
    f32 mIntensity = 0.0f;

    // A quarter turn about the X axis, opposite to that of a particle effect. The two matrices are
    // transposes of each other, so swapping them would turn an object by 180 degrees. Point and
    // spot lights both inherit this one.
    KZMatrix44 GetTransform() const override { return {1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1}; }

    KZ_RECORD(KZPlacedLightSettings, KZPlacementOfInterestSettings, 0, 0x318FF4D3, mColor, mIntensity)
};

struct KZPlacedPointLightSettings : KZPlacedLightSettings {
    f32 mRadius = 0.0f;

    KZ_RECORD(KZPlacedPointLightSettings, KZPlacedLightSettings, 0, 0x7B0C49B3, mRadius)
};

struct KZPlacedSpotLightSettings : KZPlacedLightSettings {
    f32 mDistance = 0.0f;
    f32 mInnerAngle = 0.0f;
    f32 mOuterAngle = 0.0f;

    KZ_RECORD(KZPlacedSpotLightSettings, KZPlacedLightSettings, 0, 0xD447E7A1, mDistance, mInnerAngle,
              mOuterAngle)
};
