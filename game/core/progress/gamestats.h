#pragma once

// Turns what happens in a mission into statistics, and adds them to the player's lifetime totals when the
// mission ends. Besides the statistics with an id it keeps named ones, such as "tb:gun:1": the mission times at
// which a gun reached level 1. statnames.h lists their parts. Update job only.

#include "engine/allocator/kzcontainers.h"
#include "engine/messages/kzmessagetarget.h"

class GameStats : public KZMessageTarget {
public:
    // The gameplay mode calls these: when it is activated, when play begins, in each fixed step, and when the
    // mission is over. The last one also uploads the statistics and evaluates the achievements.
    void OnMissionActivated();
    void OnPlayingStarted();
    void FixedUpdate(f32 deltaTime);
    void OnMissionEnded();
    // Call this when a mission that was lost, and has ended, goes on from its saved game. Its next end then adds to the
    // totals only what is new.
    void OnLostMissionResumed() const;
    // Reduces what a client has heard from its host to what a match of this length could bring. Call it before the
    // statistics are used.
    void LimitWhatTheHostReported() const;

    // The queries are about player 1, and return 0 for what was never recorded.

    // The best result in the mission so far, as a MissionCompletionLevel.
    f32 GetMissionCompletionLevel(const KZString& missionName) const;
    f32 GetMissionSurvivedWavesTotal(const KZString& missionName) const;
    // How many towers were built at the level, or upgraded to it, in this mission.
    i32 GetTowerBuiltCount(const KZString& towerType, u32 level) const;
    void GetTowerItemsApplied(const KZString& towerType, u32* inMission, u32* inTotal) const;
    KZArray<f32> GetTowerBuildTimes(u32 player, const KZString& towerType, u32 level) const;

    // Logs what the parts of the names mean.
    void DumpStats() const;

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;

private:
    static void RegisterTowerSaveOptions();
    void ResetPlayerStats(u32 player) const;
    void UpdateGameSpeedStreaks() const;
    void AccumulateTotals() const;
    void HandleCheckpointPreLoad(i32 checkpoint);

    f32 mSecondAccumulator = 0.0f;  // mission time that has not yet become a sample of the game speed
    f32 mTrackedMissionTime = 0.0f; // mission time that FixedUpdate has followed
    KZSet<i32> mLoadedCheckpoints;

    KZ_CLASS(GameStats, KZMessageTarget)
};

extern GameStats* gGameStats;
