#pragma once

// What the score graphs of the HUD and of the mission summary have in common.

#include "engine/utilities/kztypes.h"

class TimelineGraph;
struct MissionDescription;

constexpr i32 cLocalPlayerColor = 0x2BAFD5;
constexpr i32 cOtherPlayerColor = 0xB53A05;

struct ScoreRange {
    i32 mMin, mMax;
};

// Rounds both scores outwards at their leading digits. The range reaches at least 100.
ScoreRange GetScoreRange(f32 firstScore, f32 lastScore);

// Adds a line, with its score and its picture, for each medal whose threshold lies in the range.
void AddMedalLines(const TimelineGraph& graph, const MissionDescription& mission, ScoreRange range);
