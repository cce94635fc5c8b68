#pragma once

// Connects a played mission to the leaderboards. When the mission ends it stores the mission's statistics,
// uploads a new high score with those statistics attached, and counts the win or the loss. The gameplay mode
// owns one. Update job only.

#include "engine/messages/kzmessagetarget.h"
#include "engine/online/leaderboardlistener.h"

#include <optional>

class MissionSystem;

// The details of a score on a mission's leaderboard: the final statistics, and how the score grew.
struct LeaderboardBlobData {
    static constexpr u32 cNumStats = 11;
    static constexpr u32 cMaxScoreEntries = 50; // as many as fit into an entry's details

    // Score, resources, cores in the housing, lost and at the start, towers built, sold and upgraded, damage
    // done, mobs spawned and destroyed.
    f32 mStats[cNumStats] = {};
    f32 mScoreTimeInterval = 0.0f; // seconds between two score entries
    KZArray<u32> mScoreEntries;

    static LeaderboardBlobData FromPlayerStats(u32 playerId);
    static std::optional<LeaderboardBlobData> FromEntry(const KZLeaderboardEntry& entry);
    // Whether the mission ended because no core was left.
    bool IsDefeat() const;
    bool Serialize(KZStream* stream, bool isWriting);
    void Log() const;
};

class GameLeaderboards : public KZMessageTarget {
public:
    // The description that all the game's leaderboards share.
    static constexpr const char* cTemplateName = "MissionTemplate";

    // When play begins.
    void FindOrCreateLeaderboard(u32 playerId, const MissionSystem* missionSystem);
    void OnMissionEnded(u32 playerId, bool won);

    static KZString MakeLeaderboardName(const KZString& missionName, const KZString& gameType,
                                        const KZString& difficulty);
    // Turns "1234567" into "1,234,567".
    static KZString FormatScore(const KZString& digits);

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;

private:
    void BuildScoreUpload();
    void SaveMissionStats();
    KZString GetStatsFileName(const char* kind) const;
    void OnFileShared(const KZString& fileName, u64 handle);
    void UploadWinLoss(bool won) const;
    void UploadDeviceConfig() const;

    KZString mLeaderboardName; // empty for a mission without a leaderboard
    u32 mPlayerId = 1;
    KZLeaderboardUploadData mUploadRecord;
    bool mIsHighScore = false;

    KZ_CLASS(GameLeaderboards, KZMessageTarget)
};
