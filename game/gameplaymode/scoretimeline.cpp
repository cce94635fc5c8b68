#include "game/gameplaymode/scoretimeline.h"

#include "engine/core/kzstatsmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/networking/kzplayers.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/ui/components/scoregraph.h"
#include "game/ui/hud/hudpanels.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr u32 cNumSamples = 30;

f32 GetScore(u32 playerId) {
    return gpStatsManager->GetStatValue(MapPlayerIdToLocal(playerId), KZStat::Score);
}

// Whole points only, as on the result screen and the leaderboards.
KZString GetScoreText(u32 playerId) {
    return KZFormat("%0.0f", std::floor(GetScore(playerId)));
}

void ClearGraph(const TimelineGraph& graph) {
    graph.ClearLineData(1);
    graph.ClearLineData(2);
    graph.ClearLinesOfInterest();
}

void LabelTimeAxis(const TimelineGraph& graph, f32 start) {
    for (const f32 time : {start, start + cNumSamples}) {
        KZString label;
        label.FormatMinutesSeconds(time, false);
        graph.AddLineOfInterestX(time, false, "bottom", label, "");
    }
}

} // namespace

void ScoreTimeline::Update(const HudScorePanel* panel, const MissionSystem* mission, f32 step) {
    const bool isNewPanel = panel && std::exchange(mPreparedPanel, panel->GetHandle()) != panel->GetHandle();
    if (isNewPanel)
        ResetPanel(*panel);
    if (mission && !mission->IsWaitingForTowerBuild())
        mAccumulator += step;

    if (panel) {
        panel->SetPlayerScore0(GetScoreText(GetLocalPlayerId()));
        if (IsTwoPlayerGame())
            panel->SetPlayerScore1(GetScoreText(3 - GetLocalPlayerId()));
    }
    const bool isNewSecond = mAccumulator >= 1.0f;
    if (isNewSecond)
        Sample();
    // A saved game brings its samples along.
    if ((isNewSecond || isNewPanel) && panel && panel->GetGraph() && !mSamples[0].empty())
        Draw(*panel->GetGraph(), mission ? mission->GetMissionDescription() : nullptr);
}

void ScoreTimeline::ResetPanel(const HudScorePanel& panel) {
    panel.SetPlayerNames("$YOU", IsOnline() ? "$THEM" : IsOfflineMultiplayerMission() ? "$NEXTTOYOU" : "");
    panel.SetPlayerScores("", "");
    const TimelineGraph* graph = panel.GetGraph();
    if (!graph)
        return;
    ClearGraph(*graph);
    graph->SetAxisMarkerSize(8, 4);
    graph->SetRangeX(0, 31);
    graph->SetRangeY(0, 101);
    graph->SetRangeXMarkers(10, 5);
    graph->SetRangeYMarkers(50, 10);
    LabelTimeAxis(*graph, 0.0f);
    graph->AddLineOfInterestY(0.0f, false, "bottom", "0", "");
    graph->AddLineOfInterestY(100.0f, false, "bottom", "100", "");
    graph->DrawGraph();
}

void ScoreTimeline::Sample() {
    for (const u32 playerId : {1u, 2u}) {
        KZArray<KZVector2>& samples = mSamples[playerId - 1];
        if (samples.size() >= cNumSamples)
            samples.erase(samples.begin());
        samples.emplace_back(mClock, GetScore(playerId));
        gpStatsManager->AppendStatArrayValue(MapPlayerIdToLocal(playerId), KZStat::ScoreOverTime,
                                             samples.back().y);
    }
    mAccumulator -= 1.0f;
    mClock += 1.0f;
}

void ScoreTimeline::Draw(const TimelineGraph& graph, const MissionDescription* mission) const {
    const i32 local = static_cast<i32>(GetLocalPlayerId()), other = 3 - local;
    ClearGraph(graph);
    graph.SetLineColor(other, cOtherPlayerColor);
    graph.SetLineColor(local, cLocalPlayerColor);
    ScoreRange range = {INT32_MAX, INT32_MIN};
    for (const i32 line : {other, local}) {
        if (line == other && !IsTwoPlayerGame())
            continue;
        const KZArray<KZVector2>& samples = mSamples[line - 1];
        for (const KZVector2& sample : samples)
            graph.AddLineData(line, sample.x, sample.y);
        const ScoreRange own = GetScoreRange(samples.front().y, samples.back().y);
        range = {std::min(range.mMin, own.mMin), std::max(range.mMax, own.mMax)};
    }

    const f32 start = mSamples[0].front().x;
    graph.SetRangeX(static_cast<i32>(start), static_cast<i32>(mSamples[0].back().x));
    graph.SetRangeY(range.mMin, range.mMax);
    graph.SetRangeYMarkers((range.mMax - range.mMin) / 2, (range.mMax - range.mMin) / 10);
    LabelTimeAxis(graph, start);
    for (const i32 score : {range.mMin, range.mMax})
        graph.AddLineOfInterestY(static_cast<f32>(score), false, "left", KZFormat("%d", score), "");
    if (mission && mission->mMultiplayerMode != MultiplayerMode::TwoPlayers)
        AddMedalLines(graph, *mission, range);
    graph.DrawGraph();
}

bool ScoreTimeline::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    u32 numPlayers = std::size(mSamples);
    if (!isWriting)
        *this = {};
    return KZSerialize(context, stream, isWriting, &numPlayers) && numPlayers == std::size(mSamples) &&
           KZSerialize(context, stream, isWriting, &mSamples[0]) &&
           KZSerialize(context, stream, isWriting, &mSamples[1]) &&
           KZSerialize(context, stream, isWriting, &mClock) &&
           KZSerialize(context, stream, isWriting, &mAccumulator);
}
