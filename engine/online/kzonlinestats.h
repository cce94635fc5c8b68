#pragma once

// Synchronises the online store with those of player 1's statistics that have cStatSaveOption_Online.

#include "engine/online/kzonlinefeature.h"

class KZOnlineStats : public KZOnlineFeature {
public:
    // Copies the stored values into the statistics manager in a later update, and then posts
    // OnlineStatsReceived.
    virtual void RequestStats() {}
    // Does nothing before the stored values have been received, which would otherwise be lost.
    virtual void UploadStats() {}
    // Sets all statistics to 0, here and in the store, and posts StatsResetOccurred.
    virtual void ResetStats(bool /*resetAchievements*/) {}

    void Update(f32) override {}

    KZ_CLASS(KZOnlineStats, KZOnlineFeature)
};

class KZSteamStatsManager : public KZOnlineStats {
public:
    void RequestStats() override;
    void UploadStats() override;
    void ResetStats(bool resetAchievements) override;

    void OnStoreOpened(host::online::Client* client) override;
    void Update(f32 deltaTime) override;
    void Shutdown() override;

private:
    void ReceiveStats();

    u32 mNumRequests = 0;
    bool mStatsReceived = false;
    bool mResetRequested = false;
    bool mResetAchievements = false;

    KZ_CLASS(KZSteamStatsManager, KZOnlineStats)
};
