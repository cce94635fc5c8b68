#pragma once

// Chooses the pieces of one road, one after the other. Every picker starts from the same seed, so a road looks the
// same each time it is built.

#include "engine/math/kzrandom.h"

#include <optional>

struct RoadDescription;
struct RoadSegment;

class RoadSegmentPicker {
public:
    explicit RoadSegmentPicker(const RoadDescription& description) : mDescription(description) {}

    const RoadDescription& GetDescription() const { return mDescription; }
    // The index of a segment, or nothing when the description has none.
    std::optional<u32> NextSegment();
    // True with the given probability.
    bool RollChance(i32 percent);

private:
    u32 PickWeighted();

    const RoadDescription& mDescription;
    u32 mLastIndex = ~0u;
    KZMersenneTwister mRandom{946003075};
};
