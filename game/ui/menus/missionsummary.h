#pragma once

// The screen that ends a mission: who won, the players' statistics, and their scores over time. Its parameter is
// this machine's player id. It restarts the mission or returns to the menus once it has closed.

#include "game/ui/vluiscenescaleform.h"

class TimelineGraph;

class MissionSummary : public VLUISceneScaleform {
public:
    // Returns "$VICTORY", "$DEFEAT" or "$TIE". Rivals tie if both have won or neither has.
    static const char* Judge(u32 winners, u32 playerId, bool areRivals);

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    void RegisterCallbacks(const KZSceneParams& params) override;
    void OnCloseComplete() override;
    void Close() override;

private:
    u32 GetOtherPlayerId() const { return mPlayerId == 1 ? 2 : 1; }
    KZString GetVictoryStatus() const;
    // For bronze, silver and gold.
    KZArray<f32> GetMedalScores() const;
    KZFlashValue TakeEarned() const;
    void OnPressedPlayAgain();
    void OnPressedExit();
    void ShowStatistics(u32 playerId, const char* name, const char* side) const;
    void ShowGraph() const;

    KZSafePtr<TimelineGraph> mGraph;
    u32 mPlayerId = 0;
    bool mPlaysAgain = false;
    bool mTakesSurvey = false;

    KZ_CLASS(MissionSummary, VLUISceneScaleform)
};
