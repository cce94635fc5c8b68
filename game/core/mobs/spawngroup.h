#pragma once

// A number of mobs of one type that a mission script has asked for, which appear one after the other. A group
// with a wave bonus stays until the last mob of its wave is gone.

#include "engine/messages/kzmobpayloads.h"

class Mob;
struct SpawnMobsEvent;

struct SpawnGroup : KZSerializable {
    SpawnGroup() = default;
    explicit SpawnGroup(const SpawnMobsEvent& event);

    // The request for one mob, in the first player's level or in the second player's copy of it.
    KZMessageData_MobSpawn MakeRequest(bool isMirrored) const;

    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) override;

    KZString mMobName;
    KZString mEntrySpawnName, mExitSpawnName;
    i32 mRemainingCount = 0;
    f32 mSpawnInterval = 0.0f;
    f32 mSpawnTimer = 0.0f; // a mob is due when it is at most 0
    f32 mHealthScale = 0.0f;
    f32 mRewardScale = 0.0f; // stored, but without effect

    KZArray<KZString> mSubMobTypes;
    KZArray<u32> mSubMobCounts;
    KZArray<f32> mSubMobHealthScales;
    MobAbility mAbility{};
    f32 mSubMobSpawnInterval = 0.0f;
    f32 mSubMobSpawnDelay = 0.0f;

    u32 mWaveId = 0;
    u32 mWaveBonus = 0;
    bool mFinished = false;   // all mobs have spawned, and the bonus is waiting
    KZSafePtr<Mob> mSurvivor; // while this mob of the wave exists, no search for another is needed
};
