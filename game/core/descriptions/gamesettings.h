/*
 * Groups the settings for music, camera, markers and rules in one GameSettings record, which the
 * rest of the game reads through GetGameSettings(). Most of the nested records are held by value,
 * so they exist even in the default record, where the numbers declared here are 0 and the arrays
 * are empty. Callers get a const reference and do not own the record.
 */
#pragma once

// The settings of the game as a whole.

#include "engine/fileio/kzrecord.h"
#include "game/core/descriptions/camerasettings.h"
#include "game/graphics/markersettings.h"

// The intensities come in pairs for normal, strong and boss mobs, the three values of MobStrength,
// with a second number for each strength when a core is involved.
struct GameMusicSettings : KZSerializable {
    f32 mBossMobIntensity = 0.0f;
    f32 mBossMobIntensityWithCore = 0.0f;
    f32 mDistanceCurve = 0.0f;
    f32 mMagicMultiplier = 0.0f;
    f32 mNormalMobIntensity = 0.0f;
    f32 mNormalMobIntensityWithCore = 0.0f;
    f32 mStrongMobIntensity = 0.0f;
    f32 mStrongMobIntensityWithCore = 0.0f;

    KZ_RECORD(GameMusicSettings, KZSerializable, 0, 0xA55CC610, mBossMobIntensity, mBossMobIntensityWithCore,
              mDistanceCurve, mMagicMultiplier, mNormalMobIntensity, mNormalMobIntensityWithCore,
              mStrongMobIntensity, mStrongMobIntensityWithCore)
};

struct GeneralGameSettings : KZSerializable {
    f32 mCheckpointBackDelay = 0.0f;
    // Without loaded settings GetGameSettings() returns the default record, so this reads as 0,
    // not 1.
    f32 mTowerResellMultiplier = 0.0f;

    KZ_RECORD(GeneralGameSettings, KZSerializable, 2, 0x344F7721, mCheckpointBackDelay,
              mTowerResellMultiplier)
};

struct GameSettings : KZSerializable {
    GameCameraSettings mGameCameraSettings;
    GameMusicSettings mGameMusicSettings;
    GeneralGameSettings mGeneralGameSettings;
    MobHealthBarDescription mMobHealthBarDescription;
    TowerRingSettings mTowerRingSettings;
    // Unlike the records above, reticles are owned one by one, so code must cope with an empty
    // array.
    KZArray<KZOwned<ReticleSettings>> mReticleSettingsArray;
    KZArray<KZString> mEventsFileNames;

    // The fighter mode.
    f32 mVLFighterMaxDuration = 0.0f;
    f32 mVLFighterMobHealthMultiplier = 0.0f;
    f32 mVLFighterOpponentSpawnDelay = 0.0f;
    bool mVLFighterSpawnAtSpawnPoint = false;
    bool mVLFighterRespawnExitedMobs = false;
    f32 mVLFighterRespawnExitedMobsHealthMultiplier = 0.0f;
    KZString mVLFighterTeleportArriveEffect, mVLFighterTeleportDepartEffect;

    KZ_RECORD(GameSettings, KZSerializable, 12, 0x0FED8C7D, mVLFighterMaxDuration,
              mVLFighterMobHealthMultiplier, mVLFighterOpponentSpawnDelay, mVLFighterRespawnExitedMobs,
              mVLFighterRespawnExitedMobsHealthMultiplier, mVLFighterSpawnAtSpawnPoint,
              mVLFighterTeleportArriveEffect, mVLFighterTeleportDepartEffect, mEventsFileNames,
              mGameCameraSettings, mGameMusicSettings, mGeneralGameSettings, mMobHealthBarDescription,
              mReticleSettingsArray, mTowerRingSettings)
};

// The loaded settings, or the defaults while there are none.
const GameSettings& GetGameSettings();
