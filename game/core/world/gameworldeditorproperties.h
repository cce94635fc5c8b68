#pragma once

// What the level editor shows and changes of the world itself.

#include "engine/core/gameobjecteditorproperties.h"
#include "engine/fileio/kzrecord.h"
#include "engine/messages/kzfogsettings.h"
#include "engine/graphics/kzgraphicssettings.h"
#include "engine/messages/kzlightsettings.h"
#include "engine/math/kzcolor.h"
#include "game/core/descriptions/camerasettings.h"

class GameWorld;

struct GameWorldEditorProperties : GameObjectEditorProperties {
    KZAmbientLightSettings mAmbientLightSettings;
    KZDirectionalLightSettings mDirectionalLightSettings;
    KZAmbientOcclusionSettings mAmbientOcclusionSettings;
    KZBloomSettings mBloomSettings;
    KZGBufferFogSettings mFogSettings;
    CameraActionSettings mCameraActionSettings;
    KZString mLUTTexture;
    KZString mReflectionMapTexture;

    KZString mSkyboxTexture;
    KZVector3 mSkyboxOrientation, mSkyboxRotationIncrements;

    KZString mBiomeDescriptionName;
    KZString mTerrainDescriptionName;
    KZVector3 mTerrainOffset;
    f32 mTerrainRotation = 0.0f;
    bool mWaterEnabled = false;
    f32 mWaterHeight = 0.0f;
    KZColor mWaterSurfaceColor{0.7f, 0.7f, 0.7f, 1.0f};

    // Where the second player's copy of the map lies.
    bool mUseCustomDuplicatePoint = false;
    KZVector2 mMapDuplicatePoint;

    void SetFromWorld(const GameWorld* world);

    KZ_RECORD(GameWorldEditorProperties, GameObjectEditorProperties, 0, 0x9C90BC5C, mAmbientLightSettings,
              mAmbientOcclusionSettings, mBiomeDescriptionName, mBloomSettings, mCameraActionSettings,
              mDirectionalLightSettings, mFogSettings, mLUTTexture, mMapDuplicatePoint, mReflectionMapTexture,
              mSkyboxOrientation, mSkyboxRotationIncrements, mSkyboxTexture, mTerrainDescriptionName,
              mTerrainOffset, mTerrainRotation, mUseCustomDuplicatePoint, mWaterEnabled, mWaterHeight,
              mWaterSurfaceColor)
};

struct KZMessageData_GameWorldProperties : KZSerializable {
    GameWorldEditorProperties mGameWorldEditorProperties;

    KZ_RECORD(KZMessageData_GameWorldProperties, KZSerializable, 0, 0xFFEDBD01, mGameWorldEditorProperties)
};
