#include "game/core/roads/roadsegmentpicker.h"

#include "game/core/descriptions/roaddescription.h"

u32 RoadSegmentPicker::PickWeighted() {
    const auto& segments = mDescription.mRoadSegments;
    f32 rest = static_cast<f32>(mRandom.NextReal()) * mDescription.GetTotalWeight();
    u32 index = 0;
    while (index + 1 < segments.size() && rest > segments[index].mWeight)
        rest -= segments[index++].mWeight;
    return index;
}

std::optional<u32> RoadSegmentPicker::NextSegment() {
    // When one segment has all the weight, no number of draws gives another one.
    constexpr u32 cMaxDraws = 1000;

    const auto count = static_cast<u32>(mDescription.mRoadSegments.size());
    if (count == 0)
        return std::nullopt;
    u32 index = (mLastIndex + 1) % count;
    if (mDescription.mSequenceMode == RoadSequenceMode::Weighted) {
        index = PickWeighted();
    } else if (mDescription.mSequenceMode == RoadSequenceMode::WeightedNoRepeat && count > 1) {
        for (u32 draw = 0; draw < cMaxDraws; ++draw) {
            if (const u32 picked = PickWeighted(); picked != mLastIndex)
                return mLastIndex = picked;
        }
    }
    return mLastIndex = index;
}

bool RoadSegmentPicker::RollChance(i32 percent) {
    return static_cast<i32>(u64{mRandom.NextU32()} * 100 >> 32) < percent;
}
