#include "game/core/controllers/targetranking.h"

#include "game/core/mobs/mob.h"
#include "game/core/powercores/powercore.h"

#include <algorithm>

namespace {

f32 GetFirstKey(const MobTargetPriorityInfo& info, TargetingMode mode) {
    switch (mode) {
        case TargetingMode::MostCores:
            return -static_cast<f32>(info.mCoreCount);
        case TargetingMode::NearestToHousing:
            return info.mTimeToHousing;
        case TargetingMode::NearestToExit:
            return info.mTimeToExit;
        case TargetingMode::Slowest:
        case TargetingMode::Fastest:
            return info.mSpeed;
        case TargetingMode::Weakest:
        case TargetingMode::Strongest:
            return info.mHealth;
        default:
            return 0.0f;
    }
}

} // namespace

TargetRanking::TargetRanking(std::span<KZGameObject3D* const> mobs, std::span<KZGameObject3D* const> cores,
                             TargetingMode mode) {
    // These two modes are the exact reverse of their opposites, down to the way they break ties.
    const f32 sign = mode == TargetingMode::Fastest || mode == TargetingMode::Strongest ? -1.0f : 1.0f;
    mEntries.reserve(mobs.size() + cores.size());
    for (KZGameObject3D* candidate : mobs) {
        const MobTargetPriorityInfo& info = static_cast<const Mob*>(candidate)->GetTargetPriorityInfo();
        if (!info.mIsDead)
            mEntries.push_back(
                {{sign * GetFirstKey(info, mode), info.mCarriesCores ? -sign : 0.0f, sign * info.mTimeToExit},
                 candidate});
    }
    for (KZGameObject3D* candidate : cores) {
        if (const auto* core = static_cast<const PowerCore*>(candidate); core->IsLoose())
            mEntries.push_back({{-cMaxFloat, -core->GetTimeToHousing(), 0.0f}, candidate});
    }
}

KZGameObject3D* TargetRanking::TakeBest() {
    if (mEntries.empty())
        return nullptr;
    const auto best = std::min_element(mEntries.begin(), mEntries.end(), [](const Entry& a, const Entry& b) {
        const u32 key = a.mKeys[0] != b.mKeys[0] ? 0 : a.mKeys[1] != b.mKeys[1] ? 1 : 2;
        return a.mKeys[key] < b.mKeys[key];
    });
    KZGameObject3D* target = best->mTarget;
    mEntries.erase(best);
    return target;
}
