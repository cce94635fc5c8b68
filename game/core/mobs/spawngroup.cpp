#include "game/core/mobs/spawngroup.h"

#include "engine/fileio/kzserialize.h"
#include "game/core/descriptions/spawnevents.h"

#include <algorithm>
#include <limits>

SpawnGroup::SpawnGroup(const SpawnMobsEvent& event)
    : mMobName(event.mMobName),
      mRemainingCount(static_cast<i32>(std::min<u32>(event.mCount, std::numeric_limits<i32>::max()))),
      mSpawnInterval(event.mSpawnInterval),
      mHealthScale(event.mHealthScale),
      mRewardScale(event.mRewardScale),
      mSubMobTypes(event.mSubMobTypes),
      mSubMobCounts(event.mSubMobCounts),
      mSubMobHealthScales(event.mSubMobHealthScales),
      mAbility(event.mAbility),
      mSubMobSpawnInterval(event.mSubMobSpawnInterval),
      mSubMobSpawnDelay(event.mSubMobSpawnDelay),
      mWaveId(event.mWaveId),
      mWaveBonus(event.mWaveBonus) {}

KZMessageData_MobSpawn SpawnGroup::MakeRequest(bool isMirrored) const {
    KZMessageData_MobSpawn request;
    request.mMobName = mMobName;
    request.mHealthScale = mHealthScale;
    request.mEntrySpawnName = mEntrySpawnName;
    // An empty exit means the entry. A name that was never given is not equal to "".
    request.mExitSpawnName = mExitSpawnName == "" ? mEntrySpawnName : mExitSpawnName;
    if (isMirrored) {
        request.mEntrySpawnName.Format("p2_%s", mEntrySpawnName.GetUtf8Ptr());
        request.mExitSpawnName = KZFormat("p2_%s", request.mExitSpawnName.GetUtf8Ptr());
    }
    request.mSubMobTypes = mSubMobTypes;
    request.mSubMobCounts = mSubMobCounts;
    request.mSubMobHealthScales = mSubMobHealthScales;
    request.mAbility = mAbility;
    request.mSubSpawnInterval = mSubMobSpawnInterval;
    request.mSubSpawnDelay = mSubMobSpawnDelay;
    request.mWaveId = mWaveId;
    request.mRespawnAllowed = true;
    return request;
}

bool SpawnGroup::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    const auto serialize = [&](auto*... values) {
        return (KZSerialize(context, stream, isWriting, values) && ...);
    };
    u32 version = 2;
    if (!serialize(&version))
        return false;
    if (version != 1 && version != 2)
        return true;
    return serialize(&mMobName, &mEntrySpawnName, &mExitSpawnName, &mSpawnInterval, &mRemainingCount,
                     &mSpawnTimer, &mHealthScale, &mRewardScale) &&
           (version == 1 ||
            serialize(&mSubMobTypes, &mSubMobCounts, &mSubMobHealthScales, &mAbility, &mSubMobSpawnInterval,
                      &mSubMobSpawnDelay, &mWaveId, &mWaveBonus, &mFinished));
}
