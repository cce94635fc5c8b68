#pragma once

// The lighting of a scene: ambient light from the sky, horizon and ground, and the sun.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzcolor.h"

struct KZAmbientLightSettings : KZSerializable {
    KZColor mGroundColor{0.5f, 0.5f, 0.5f, 1.0f};
    f32 mGroundColorIntensity = 1.0f;
    KZColor mHorizonColor{0.5f, 0.5f, 0.5f, 1.0f};
    f32 mHorizonColorIntensity = 1.0f;
    KZColor mSkyColor{0.5f, 0.5f, 0.5f, 1.0f};
    f32 mSkyColorIntensity = 1.0f;

    // This record is embedded by value, so it marks itself as registered.
    KZAmbientLightSettings() { mStateWord = cTypeHash; }

    KZ_RECORD(KZAmbientLightSettings, KZSerializable, 0, 0x9F2146D9, mGroundColor, mGroundColorIntensity,
              mHorizonColor, mHorizonColorIntensity, mSkyColor, mSkyColorIntensity)
};

struct KZDirectionalLightSettings : KZSerializable {
    KZColor mColor{1.0f, 1.0f, 1.0f, 1.0f};
    KZVector3 mDirection{45.0f, 0.0f, -45.0f};
    f32 mIntensity = 1.0f;
    KZVector3 mShadowCasterDirection{45.0f, 0.0f, -45.0f}; // has no effect

    // This record is embedded by value, so it marks itself as registered.
    KZDirectionalLightSettings() { mStateWord = cTypeHash; }

    KZ_RECORD(KZDirectionalLightSettings, KZSerializable, 0, 0x6E7B4538, mColor, mDirection, mIntensity,
              mShadowCasterDirection)
};
