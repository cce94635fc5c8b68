#pragma once

// How a mission is scored.

#include "engine/fileio/kzenum.h"
#include "engine/fileio/kzrecord.h"

struct MountainClimber : KZSerializable {
    f32 mHousingCoreValueConstant = 0.0f;
    f32 mInterestMultiplier = 0.0f;
    f32 mLooseCoreValueConstant = 0.0f;
    f32 mScoreMultiplier = 0.0f;

    KZ_RECORD(MountainClimber, KZSerializable, 0, 0x92A9DBF9, mHousingCoreValueConstant, mInterestMultiplier,
              mLooseCoreValueConstant, mScoreMultiplier)
};

KZ_ENUM(ScoreSettingsOverride, u8, None, MountainClimber);

struct ScoreSystemSettings : KZSerializable {
    ScoreSettingsOverride mScoreSettingsOverride{};
    MountainClimber mMountainClimber;
    f32 mTickUpdateSpeed = 0.0f;
    f32 mInterestRate = 0.0f;
    f32 mBoostValueConstant = 0.0f; // has no effect
    f32 mHousingCoreValueConstant = 0.0f, mLooseCoreValueConstant = 0.0f;
    u32 mBossBonusResourceAmount = 0; // has no effect

    // The resources granted at each tick: a fixed offset, plus a slope for each interval of waves.
    u32 mResourceGrowthOffset = 0;
    f32 mResourceGrowthSlope = 0.0f;
    u32 mWaveStep = 0;

    KZ_RECORD(ScoreSystemSettings, KZSerializable, 4, 0x3605DFB9, mBoostValueConstant,
              mBossBonusResourceAmount, mHousingCoreValueConstant, mInterestRate, mLooseCoreValueConstant,
              mMountainClimber, mResourceGrowthOffset, mResourceGrowthSlope, mScoreSettingsOverride,
              mTickUpdateSpeed, mWaveStep)
};
