#pragma once

// Tells the HUD's panels what has changed in the game. Update job only.

#include "game/gameplaymode/scoretimeline.h"

class GameSession;
class HudReconPanel;

// Writes the counts of the players' power cores into the statistics, where the HUD and the end of the mission
// read them.
void UpdatePowerCoreStats(const GameSession& session);

class HudFeed {
public:
    // Call it after each fixed step. The first call opens the HUD.
    void Update(MissionSystem* mission, f32 step, bool isPaused);
    // Closes the HUD.
    void Hide();
    // The mission has jumped to a checkpoint.
    void RequestRefresh();

    ScoreTimeline& GetScoreTimeline() { return mScoreTimeline; }

private:
    void PushWaves(const HudReconPanel& panel, const MissionSystem& mission);

    ScoreTimeline mScoreTimeline;
    bool mIsShown = false;
    RuntimeHandle mFilledPanel = cNoHandle; // the recon panel that has been told the waves
    bool mIsReconTurn = false;              // The recon panel and the status panel are served in turn.
};
