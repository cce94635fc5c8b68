#pragma once

// The distances at which terrain is drawn in less detail.

#include "engine/fileio/kzrecord.h"

struct TerrainSettings : KZSerializable {
    f32 mBlendRangeForLOD1 = 0.0f;
    f32 mBlendRangeForLOD2 = 0.0f;
    f32 mDistanceForLOD1 = 0.0f;
    f32 mDistanceForLOD2 = 0.0f;
    f32 mMaxHeightDeltaForLOD1 = 0.0f;
    f32 mMaxHeightDeltaForLOD2 = 0.0f;
    bool mTerrainVisible = false;

    KZ_RECORD(TerrainSettings, KZSerializable, 1, 0x1CC218CC, mBlendRangeForLOD1, mBlendRangeForLOD2,
              mDistanceForLOD1, mDistanceForLOD2, mMaxHeightDeltaForLOD1, mMaxHeightDeltaForLOD2,
              mTerrainVisible)
};

// These can be stored, but have no effect: a level describes its own water.
struct WaterSettings : KZSerializable {
    KZString mDiffuseTextureFileName;
    KZString mNormalTextureFileName;
    KZString mShaderFileName;
    KZString mSkyBoxTextureFileName;

    KZ_RECORD(WaterSettings, KZSerializable, 1, 0x303290FC, mDiffuseTextureFileName, mNormalTextureFileName,
              mShaderFileName, mSkyBoxTextureFileName)
};
