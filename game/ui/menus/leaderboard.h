#pragma once

// The screen of all leaderboards. Its movie decides which board and page to show, and asks for them. Only the
// answer to the latest request reaches it.

#include "game/ui/menus/shellscreens.h"

class Leaderboard : public ShellScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    void HandleMessage(KZMessage* message) override;
    bool HandleButton(u32 inputCode, bool isPressed) override;

private:
    // The filter is "overall", "me" or "friends". Only the first has pages.
    void RequestLeaderboardEntries(const KZString& missionId, const KZString& missionType,
                                   const KZString& missionDifficulty, const KZString& filter, u32 rangeStart,
                                   u32 numEntries);
    void OnLeaderboardDataReady(const KZMessage* message) const;
    void Publish(const char* error, const KZArray<KZFlashValue>& entries = {}, u32 total = 0,
                 bool isServerSilent = false) const;

    u32 mRequestId = 0;
    KZString mDifficultyId;

    KZ_CLASS(Leaderboard, VLUISceneScaleform)
};
