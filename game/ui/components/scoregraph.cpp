#include "game/ui/components/scoregraph.h"

#include "game/core/descriptions/missiondescription.h"
#include "game/ui/components/timelinegraph.h"

#include <algorithm>
#include <cmath>

namespace {

struct Medal {
    f32 MissionDescription::*mThreshold;
    i32 mColor;
    const char* mImage;
};
constexpr Medal cMedals[] = {
    {&MissionDescription::mBronzeScoreThreshold, 0xCF843A, "UI\\Game\\Images\\Awards\\bronze.tga"},
    {&MissionDescription::mSilverScoreThreshold, 0xC0C0C0, "UI\\Game\\Images\\Awards\\silver.tga"},
    {&MissionDescription::mGoldScoreThreshold, 0xFFDF00, "UI\\Game\\Images\\Awards\\gold.tga"},
};

// Returns the place value of the leading digit: 1 for 7, and 100 for 250.
f64 GetLeadingPlace(f32 value) {
    return value < 1.0f ? 1.0 : std::pow(10.0, std::floor(std::log10(f64{value})));
}

} // namespace

ScoreRange GetScoreRange(f32 firstScore, f32 lastScore) {
    const f64 firstPlace = GetLeadingPlace(firstScore), lastPlace = GetLeadingPlace(lastScore);
    const f64 low = firstPlace == 1.0 ? 0.0 : std::floor(firstScore / firstPlace) * firstPlace;
    const f64 high = std::max(std::ceil(lastScore / lastPlace) * lastPlace, 100.0);
    return {static_cast<i32>(std::min(low, 2e9)), static_cast<i32>(std::min(high, 2e9))};
}

void AddMedalLines(const TimelineGraph& graph, const MissionDescription& mission, ScoreRange range) {
    for (const Medal& medal : cMedals) {
        const f32 threshold = mission.*medal.mThreshold;
        if (threshold < static_cast<f32>(range.mMin) || threshold > static_cast<f32>(range.mMax))
            continue;
        graph.SetLineOfInterestColor(medal.mColor);
        graph.AddLineOfInterestY(threshold, true, "left", KZFormat("%0.0f", threshold), "");
        graph.AddLineOfInterestY(threshold, true, "right", "", medal.mImage);
    }
}
