#pragma once

// Mission events that bring mobs.

#include "engine/fileio/kzrecord.h"
#include "engine/messages/kzmobpayloads.h"
#include "game/core/descriptions/missionevents.h"

struct SpawnMobsEvent : ImmediateMissionEvent {
    KZString mMobName;
    u32 mCount = 0;
    f32 mSpawnInterval = 0.0f;
    f32 mHealthScale = 0.0f;
    f32 mRewardScale = 0.0f; // has no effect
    u32 mWaveId = 0;
    u32 mWaveBonus = 0;

    MobAbility mAbility{};
    KZArray<KZString> mSubMobTypes;
    KZArray<u32> mSubMobCounts;
    KZArray<f32> mSubMobHealthScales;
    f32 mSubMobSpawnDelay = 0.0f;
    f32 mSubMobSpawnInterval = 0.0f;

    KZ_RECORD(SpawnMobsEvent, ImmediateMissionEvent, 0, 0x29C4902D, mAbility, mCount, mHealthScale, mMobName,
              mRewardScale, mSpawnInterval, mSubMobCounts, mSubMobHealthScales, mSubMobSpawnDelay,
              mSubMobSpawnInterval, mSubMobTypes, mWaveBonus, mWaveId)
};

struct SpawnGroundMobsEvent : SpawnMobsEvent {
    KZString mEntrySpawnName;
    KZString mExitSpawnName;

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(SpawnGroundMobsEvent, SpawnMobsEvent, 0, 0xCF7822F6, mEntrySpawnName, mExitSpawnName)
};

struct SpawnFlyingMobsEvent : SpawnMobsEvent {
    KZString mSplineName; // has no effect

    void Execute(RuntimeHandle source, KZMessageData_MsgResults* results) const override;

    KZ_RECORD(SpawnFlyingMobsEvent, SpawnMobsEvent, 0, 0x6A13D59A, mSplineName)
};

struct SpawnAmbientObjectsEvent : ImmediateMissionEvent {
    u32 mCount = 0;
    f32 mInterval = 0.0f;
    KZString mSplineName; // has no effect

    KZ_RECORD(SpawnAmbientObjectsEvent, ImmediateMissionEvent, 0, 0x5C478525, mCount, mInterval, mSplineName)
};

struct FormationScriptMarker : ImmediateMissionEvent {
    KZ_RECORD(FormationScriptMarker, ImmediateMissionEvent, 0, 0x061E857B)
};

// Mobs of up to four types, A to D, in ranks. Scripts may hold it, but it does nothing, like the two events above.
struct FormationScriptData : ImmediateMissionEvent {
    KZString mFormationType;
    i32 mFormationQuantity = 0;
    KZString mFormationEntrySpawn, mFormationExitSpawn;
    f32 mFormationSpawnInterval = 0.0f;
    f32 mDelayBetweenFormations = 0.0f;

    KZString mSelectedMobTypeA, mSelectedMobTypeB, mSelectedMobTypeC, mSelectedMobTypeD;
    f32 mMobHealthScaleTypeA = 0.0f, mMobHealthScaleTypeB = 0.0f, mMobHealthScaleTypeC = 0.0f,
        mMobHealthScaleTypeD = 0.0f;

    // The sub-spawns that each of the four types carries.
    KZArray<KZString> mSubMobTypesA, mSubMobTypesB, mSubMobTypesC, mSubMobTypesD;
    KZArray<u32> mSubMobCountsA, mSubMobCountsB, mSubMobCountsC, mSubMobCountsD;
    KZArray<f32> mSubMobHealthScalesA, mSubMobHealthScalesB, mSubMobHealthScalesC, mSubMobHealthScalesD;
    f32 mSubMobSpawnDelayTypeA = 0.0f, mSubMobSpawnDelayTypeB = 0.0f, mSubMobSpawnDelayTypeC = 0.0f,
        mSubMobSpawnDelayTypeD = 0.0f;
    f32 mSubMobSpawnIntervalTypeA = 0.0f, mSubMobSpawnIntervalTypeB = 0.0f, mSubMobSpawnIntervalTypeC = 0.0f,
        mSubMobSpawnIntervalTypeD = 0.0f;

    KZ_RECORD(FormationScriptData, ImmediateMissionEvent, 0, 0xFDA50743, mDelayBetweenFormations,
              mFormationEntrySpawn, mFormationExitSpawn, mFormationQuantity, mFormationSpawnInterval,
              mFormationType, mMobHealthScaleTypeA, mMobHealthScaleTypeB, mMobHealthScaleTypeC,
              mMobHealthScaleTypeD, mSelectedMobTypeA, mSelectedMobTypeB, mSelectedMobTypeC,
              mSelectedMobTypeD, mSubMobCountsA, mSubMobCountsB, mSubMobCountsC, mSubMobCountsD,
              mSubMobHealthScalesA, mSubMobHealthScalesB, mSubMobHealthScalesC, mSubMobHealthScalesD,
              mSubMobSpawnDelayTypeA, mSubMobSpawnDelayTypeB, mSubMobSpawnDelayTypeC, mSubMobSpawnDelayTypeD,
              mSubMobSpawnIntervalTypeA, mSubMobSpawnIntervalTypeB, mSubMobSpawnIntervalTypeC,
              mSubMobSpawnIntervalTypeD, mSubMobTypesA, mSubMobTypesB, mSubMobTypesC, mSubMobTypesD)
};
