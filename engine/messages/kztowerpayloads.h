#pragma once

// Payloads about towers, special weapons, projectiles and auras.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"
#include "engine/messages/kznetworkpayload.h"

// A tower to be built or upgraded.
struct KZMessageData_TowerSpawn : KZMessageData_PropagatedMessage {
    KZVector3 mBuildPos;
    i16 mLevel = 0;
    u32 mPlayerId = 0;
    KZString mTowerName;

    KZ_RECORD(KZMessageData_TowerSpawn, KZMessageData_PropagatedMessage, 0, 0x9748630B, mBuildPos, mLevel,
              mPlayerId, mTowerName)
};

struct KZMessageData_TowerSell : KZMessageData_PropagatedMessage {
    KZVector3 mBuildPos;
    u32 mPlayerId = 0;
    bool mSellAll = false;

    KZ_RECORD(KZMessageData_TowerSell, KZMessageData_PropagatedMessage, 0, 0x169B4FF3, mBuildPos, mPlayerId,
              mSellAll)
};

struct KZMessageData_TowerId : KZMessageData_PropagatedMessage {
    u32 mMsgHandle = 0;

    KZ_RECORD(KZMessageData_TowerId, KZMessageData_PropagatedMessage, 0, 0x343BF296, mMsgHandle)
};

struct KZMessageData_TowerUIOverChanged : KZSerializable {
    u32 mBlockHandle = 0;
    f32 mDamagePerSecond = 0.0f;
    f32 mFireOffset = 0.0f;
    f32 mMaxRange = 0.0f;
    f32 mMinRange = 0.0f;
    KZString mTowerTypeName;
    u32 mUpgradeLevel = 0;

    KZ_RECORD(KZMessageData_TowerUIOverChanged, KZSerializable, 0, 0xDDE56490, mBlockHandle, mDamagePerSecond,
              mFireOffset, mMaxRange, mMinRange, mTowerTypeName, mUpgradeLevel)
};

// Describes a tower that was built, sold or moved.
struct KZMessageData_PathSystemTowerData : KZSerializable {
    bool mIsBoost = false;
    KZVector3 mTowerPos;

    KZ_RECORD(KZMessageData_PathSystemTowerData, KZSerializable, 0, 0x972A89F6, mIsBoost, mTowerPos)
};

struct KZMessageData_BoostAuraSelect : KZMessageData_PropagatedMessage {
    KZString mAuraName;
    KZVector3 mBuildPos;
    u32 mPlayerId = 0;

    KZ_RECORD(KZMessageData_BoostAuraSelect, KZMessageData_PropagatedMessage, 0, 0xADCEEEDA, mAuraName,
              mBuildPos, mPlayerId)
};

struct KZMessageData_FireSpecialWeapon : KZMessageData_PropagatedMessage {
    u32 mPlayerId = 0;
    KZString mSpecialName;
    KZVector3 mTargetPos;

    KZ_RECORD(KZMessageData_FireSpecialWeapon, KZMessageData_PropagatedMessage, 0, 0xDD6928BC, mPlayerId,
              mSpecialName, mTargetPos)
};

struct KZMessageData_TriggerSpecialWeapon : KZSerializable {
    bool mIgnoreCooldown = false;
    KZString mTargetMobType;
    bool mTriggerCooldown = false;
    i32 mX = 0;
    i32 mY = 0;

    KZ_RECORD(KZMessageData_TriggerSpecialWeapon, KZSerializable, 0, 0x8E484C42, mIgnoreCooldown,
              mTargetMobType, mTriggerCooldown, mX, mY)
};

// The damage that a projectile will do.
struct KZMessageData_SetProjectileInfo : KZSerializable {
    f32 mDamage = 0.0f;
    u32 mPlayerId = 0;
    f32 mShieldBonusDamage = 0.0f;
    f32 mShieldEffectiveness = 100.0f;
    f32 mShieldPenetrationPercentage = 0.0f;

    KZ_RECORD(KZMessageData_SetProjectileInfo, KZSerializable, 0, 0xB834DC76, mDamage, mPlayerId,
              mShieldBonusDamage, mShieldEffectiveness, mShieldPenetrationPercentage)
};

// Aura stacks to add to the receiver.
struct KZMessageData_AuraStack : KZSerializable {
    bool mAllowStackingOnExistingAuras = false;
    KZString mAuraAsset;
    u32 mAuraSource = 0;
    f32 mNumStacks = 0.0f;
    f32 mShieldBonusDamage = 0.0f;
    f32 mShieldEffectiveness = 100.0f;
    f32 mShieldPenetrationPercentage = 0.0f;
    u32 mSource = 0;

    KZ_RECORD(KZMessageData_AuraStack, KZSerializable, 0, 0xCC009061, mAllowStackingOnExistingAuras,
              mAuraAsset, mAuraSource, mNumStacks, mShieldBonusDamage, mShieldEffectiveness,
              mShieldPenetrationPercentage, mSource)
};
