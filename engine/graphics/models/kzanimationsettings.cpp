#include "engine/graphics/models/kzanimationsettings.h"

#include "engine/math/kzrandom.h"

#include <algorithm>

u8 KZAnimationBucketSettings::ChooseRandomAnimation(const KZArray<u8>& excluded) const {
    KZArray<u8> candidates;
    f32 total = 0.0f;
    for (u8 i = 0; i < std::min<std::size_t>(mAnimationSettingsArray.size(), cNone); ++i) {
        if (std::ranges::find(excluded, i) == excluded.end()) {
            candidates.push_back(i);
            total += mAnimationSettingsArray[i].mProbability;
        }
    }
    if (!KZ_ASSERT(!candidates.empty(), "Failed to choose a random animation."))
        return cNone;
    if (total == 0.0f)
        return candidates.front();
    f32 rest = gpRandom->NextFraction() * total;
    for (const u8 candidate : candidates) {
        rest -= mAnimationSettingsArray[candidate].mProbability;
        if (rest <= 0.0f)
            return candidate;
    }
    return candidates.back(); // reached only through rounding error
}

u8 KZAnimationBucketSettings::ChooseAnimation() {
    using enum KZAnimationPlayBehavior;
    const std::size_t count = mAnimationSettingsArray.size();
    if (!KZ_ASSERT(count > 0, "Animation bucket must have at least one animation.") ||
        !KZ_ASSERT(mPlayBehavior <= EachOnce, "Failed to choose an animation."))
        return cNone;
    if (mPlayBehavior == InOrder)
        return mLastPlayed = mLastPlayed + 1u < count ? static_cast<u8>(mLastPlayed + 1) : 0;

    mLastPlayed = ChooseRandomAnimation(mPlayed);
    if (mPlayBehavior == NeverTwiceInARow)
        mPlayed.clear();
    if (mPlayBehavior != Random)
        mPlayed.push_back(mLastPlayed);
    if (mPlayed.size() >= count)
        mPlayed.clear();
    return mLastPlayed;
}
