#include "engine/online/kzonlinestats.h"

#include "engine/core/kzstatsmanager.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "host/online/client.h"

#include <cmath>

namespace {

constexpr u32 cLocalPlayer = 1;
constexpr f32 cStatVersion = 1.0f;
constexpr const char* cStatVersionName = "Dev_OnlineStatVersion";

bool IsOnlineStat(const KZString& name) {
    return gpStatsManager->GetNamedStatSaveOptions(name) & cStatSaveOption_Online;
}

} // namespace

void KZSteamStatsManager::OnStoreOpened(host::online::Client* client) {
    // Without the version, the next run would take this run's progress for an older version's and reset it.
    host::online::Profile& profile = client->GetProfile();
    if (!profile.GetStats().contains(cStatVersionName))
        profile.SetStats({{cStatVersionName, cStatVersion}});
    if (gpCommandLineArgs->IsSpecified(KZOption::ResetAchievements))
        profile.ClearAchievements();
}

void KZSteamStatsManager::Update(f32 /*deltaTime*/) {
    if (std::exchange(mResetRequested, false))
        ResetStats(std::exchange(mResetAchievements, false));
    for (u32 count = std::exchange(mNumRequests, 0); count > 0; --count)
        ReceiveStats();
}

void KZSteamStatsManager::Shutdown() {
    UploadStats();
}

void KZSteamStatsManager::RequestStats() {
    if (!KZGetOnlineClient())
        return;
    KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose, "Initiating stat download");
    ++mNumRequests;
}

void KZSteamStatsManager::ReceiveStats() {
    if (!gpStatsManager)
        return;
    const std::map<std::string, f32>& stats = KZGetOnlineClient()->GetProfile().GetStats();
    KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose,
                "KZSteamStatsManager::OnUserStatsReceived(): Stat download success. Result:");
    for (const auto& [key, value] : stats) {
        const KZString name(key);
        KZStat stat{};
        if (KZStatsManager::GetStatIdByName(key.c_str(), &stat))
            gpStatsManager->SetStatValue(cLocalPlayer, stat, value);
        else if (!gpStatsManager->HasNamedStat(cLocalPlayer, name) || IsOnlineStat(name))
            gpStatsManager->SetNamedStatValue(cLocalPlayer, name, value);
        else
            continue;
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose, "mpSteamStats->GetStat(): (%s) : %.2f",
                    key.c_str(), static_cast<f64>(value));
    }
    gpStatsManager->DumpStats(~0u);

    if (const auto version = stats.find(cStatVersionName);
        version != stats.end() && std::abs(version->second - cStatVersion) > 0.5f) {
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose,
                    "KZSteamStatsManager detected online stat version difference; resetting stats and "
                    "achievements.");
        mResetRequested = mResetAchievements = true;
    }
    // The option waits for the first download, because the reset saves the profile, which must be loaded by then.
    if (!std::exchange(mStatsReceived, true) && gpCommandLineArgs->IsSpecified(KZOption::ResetStats))
        mResetRequested = true;
    KZPost<MessageType::OnlineStatsReceived>(GetHandle(), cSubscribers);
}

void KZSteamStatsManager::UploadStats() {
    host::online::Client* client = KZGetOnlineClient();
    if (!client || !gpStatsManager || !mStatsReceived)
        return;
    KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose,
                "KZSteamStatsManager::UploadStats(): Uploading stats to steam.");
    std::map<std::string, f32> stats;
    for (const KZStatInfo& info : KZStatsManager::GetStatInfos()) {
        if ((info.mSaveOptions & cStatSaveOption_Online) && gpStatsManager->HasStat(cLocalPlayer, info.mStat))
            stats[info.mName] = gpStatsManager->GetStatValue(cLocalPlayer, info.mStat);
    }
    if (const KZStatsManager::NamedStats* named = gpStatsManager->GetNamedStats(cLocalPlayer)) {
        for (const auto& [name, value] : *named) {
            if (IsOnlineStat(name))
                stats[name.GetUtf8Ptr()] = value;
        }
    }
    client->GetProfile().SetStats(stats);
}

void KZSteamStatsManager::ResetStats(bool resetAchievements) {
    host::online::Client* client = KZGetOnlineClient();
    if (!client || !gpStatsManager)
        return;
    host::online::Profile& profile = client->GetProfile();
    profile.ClearStats();
    if (resetAchievements)
        profile.ClearAchievements();
    profile.SetStats({{cStatVersionName, cStatVersion}});

    gpStatsManager->SetAllStatValues(0.0f);
    gpStatsManager->ClearAllArrayStats();
    gpStatsManager->SetStatValue(cLocalPlayer, KZStat::Dev_OnlineStatVersion, cStatVersion);
    KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose,
                "KZSteamStatsManager::Initialize() reset_stats = true; reset_achievements = %s",
                resetAchievements ? "true" : "false");
    gpStatsManager->DumpStats(~0u);
    KZPost<MessageType::StatsResetOccurred>(GetHandle(), cSubscribers);
}
