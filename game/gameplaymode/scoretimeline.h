#pragma once

// Samples the players' scores once a second of play, and shows the last half minute on the HUD's score panel.
// Each sample also joins the statistic ScoreOverTime, whether the panel is shown or not.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

class HudScorePanel;
class MissionSystem;
class TimelineGraph;
struct MissionDescription;

class ScoreTimeline {
public:
    // The panel and the mission may be null.
    void Update(const HudScorePanel* panel, const MissionSystem* mission, f32 step);
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);

private:
    static void ResetPanel(const HudScorePanel& panel);
    void Sample();
    void Draw(const TimelineGraph& graph, const MissionDescription* mission) const;

    KZArray<KZVector2> mSamples[2]; // time and score, for players 1 and 2
    f32 mClock = 0.0f;              // the time of the next sample
    // Each sample lies between two changes of the score, because these reach a client a little late.
    f32 mAccumulator = 0.5f;
    RuntimeHandle mPreparedPanel = cNoHandle;
};
