#pragma once

// The replicated state of mobs, power cores and scores. The owner changes a member through Set, which marks
// it for the next snapshot.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"
#include "engine/networking/kznetworkobject.h"

struct MobNetworkObject : KZNetworkObject {
    bool mAtCorePickup = false;  // reached the place where it takes a core
    KZString mTargetHousingName; // the housing nearest to the mob's spawn point
    KZString mExitSpawnName;
    f32 mHealthScale = 1.0f;
    KZString mMobName;
    u32 mPlayerId = 0;
    u32 mSpawnPlayerId = 0;
    bool mRespawnAllowed = false;
    KZString mSpawnEventName;
    KZVector3 mSpawnPos;
    KZString mEntrySpawnName;

    KZ_CLASS(Mob::MobNetworkObject, KZNetworkObject)
    KZ_MEMBERS(MobNetworkObject, KZNetworkObject, 0, 0x3379A569, mAtCorePickup, mTargetHousingName,
               mExitSpawnName, mHealthScale, mMobName, mPlayerId, mSpawnPlayerId, mRespawnAllowed,
               mSpawnEventName, mSpawnPos, mEntrySpawnName)
};

struct PowerCoreNetworkObject : KZNetworkObject {
    u16 mHousingSlot = 0;  // its index in the housing
    KZString mHousingName; // empty while no housing holds it
    KZVector3 mVector;
    i32 mCoreState = 0;
    u32 mCarrierHandle = 0; // 0 while nobody carries it

    KZ_CLASS(PowerCore::PowerCoreNetworkObject, KZNetworkObject)
    KZ_MEMBERS(PowerCoreNetworkObject, KZNetworkObject, 0, 0x4C6DB3B3, mHousingSlot, mHousingName, mVector,
               mCoreState, mCarrierHandle)
};

struct ScoreSystemNetworkObject : KZNetworkObject {
    f32 mPlayer1NumPowerCoresInHousing = 0.0f;
    f32 mPlayer1NumPowerCoresLost = 0.0f;
    f32 mPlayer1Resources = 0.0f;
    f32 mPlayer1Score = 0.0f;
    f32 mPlayer1NumPowerCoresStarting = 0.0f;
    f32 mPlayer2NumPowerCoresInHousing = 0.0f;
    f32 mPlayer2NumPowerCoresLost = 0.0f;
    f32 mPlayer2Resources = 0.0f;
    f32 mPlayer2Score = 0.0f;
    f32 mPlayer2NumPowerCoresStarting = 0.0f;

    KZ_CLASS(ScoreSystem::ScoreSystemNetworkObject, KZNetworkObject)
    KZ_MEMBERS(ScoreSystemNetworkObject, KZNetworkObject, 0, 0x04612FBD, mPlayer1NumPowerCoresInHousing,
               mPlayer1NumPowerCoresLost, mPlayer1Resources, mPlayer1Score, mPlayer1NumPowerCoresStarting,
               mPlayer2NumPowerCoresInHousing, mPlayer2NumPowerCoresLost, mPlayer2Resources, mPlayer2Score,
               mPlayer2NumPowerCoresStarting)
};
