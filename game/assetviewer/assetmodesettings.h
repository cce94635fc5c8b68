#pragma once

// The light, camera speeds and effect of the asset viewer, which reads them in every frame. The terrain, HUD,
// base position and movement members are only stored.

#include "engine/fileio/kzrecord.h"
#include "engine/messages/kzfogsettings.h"
#include "engine/messages/kzlightsettings.h"
#include "engine/math/kzvector.h"
#include "engine/terrainwrapper/terrainsettings.h"

struct AssetModeSettings : KZSerializable {
    KZAmbientLightSettings mAmbientLightSettings;
    KZDirectionalLightSettings mDirectionalLightSettings;
    KZGBufferFogSettings mGBufferFogSettings;
    TerrainSettings mTerrainSettings;
    bool mDisplayAxisLines = false;
    bool mDisplayHUD = false;
    u32 mSleepTime = 0; // milliseconds in each frame

    f32 mCameraRotationMultiplier = 1.0f, mCameraZoomMultiplier = 1.0f;

    KZVector3 mBasePosition;
    bool mMovementEnabled = false;
    f32 mMovementRadius = 0.0f, mMovementRate = 0.0f;
    KZString mParticleEffectName;
    bool mRepeatParticleEffectsAtEnd = false;

    KZ_RECORD(AssetModeSettings, KZSerializable, 0, 0x0FCB06E0, mAmbientLightSettings, mBasePosition,
              mCameraRotationMultiplier, mCameraZoomMultiplier, mDirectionalLightSettings, mDisplayAxisLines,
              mDisplayHUD, mGBufferFogSettings, mMovementEnabled, mMovementRadius, mMovementRate,
              mParticleEffectName, mRepeatParticleEffectsAtEnd, mSleepTime, mTerrainSettings)
};
