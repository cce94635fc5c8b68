#pragma once

// Settings of a sky plane and of clouds. They can be stored, but have no effect: a level describes its own sky.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"

struct SkySettings : KZSerializable {
    f32 mSkyPlaneDistance = 122.0f;
    f32 mSkyPlaneSize = 100.0f;
    KZString mSkyPlaneTextureFileName;
    f32 mSkyPlaneVerticalOffset = 0.0f;

    KZ_RECORD(SkySettings, KZSerializable, 0, 0x029C2C86, mSkyPlaneDistance, mSkyPlaneSize,
              mSkyPlaneTextureFileName, mSkyPlaneVerticalOffset)
};

struct CloudSettings : KZSerializable {
    KZString mCloudTextureFileName;
    bool mEnabled = false;
    f32 mIntensity = 0.0f;
    KZVector2 mScrollSpeed;
    KZVector2 mSizeMultiplier;
    KZVector2 mTextureMultiplier;

    KZ_RECORD(CloudSettings, KZSerializable, 0, 0x21006BB9, mCloudTextureFileName, mEnabled, mIntensity,
              mScrollSpeed, mSizeMultiplier, mTextureMultiplier)
};
