#include "engine/fileio/kzclasstypes.h"
#include "engine/online/kzachievementdescription.h"
#include "engine/online/kzachievements.h"
#include "engine/online/kzdownloadablecontent.h"
#include "engine/online/kzitems.h"
#include "engine/online/kzleaderboarddescription.h"
#include "engine/online/kzlobbies.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/online/kzonlinestats.h"
#include "engine/online/kzsteamleaderboards.h"
#include "engine/online/kzsteamuserstorage.h"

void InstallOnlineFactories() {
    KZClassTypes::InstallFactories<KZAchievementTask, KZMetaAchievementTask, KZAchievementDescription,
                                   KZAchievement, KZAchievements, KZSteamAchievements,
                                   KZAchievementsGameCenter>();
    KZClassTypes::InstallFactories<KZLeaderboardColumnDescription, KZLeaderboardDescription,
                                   KZLeaderboardDescriptions, KZLeaderboards, KZSteamLeaderboards>();
    KZClassTypes::InstallFactories<KZItems, KZSteamItems, KZMatchmaking, KZSteamMatchmaking, KZOnlineStats,
                                   KZSteamStatsManager>();
    KZClassTypes::InstallFactories<KZOnlineLobbies, KZSteamLobbies>();
    KZClassTypes::InstallFactories<KZUserStorage, KZSteamUserStorage, KZiCloudUserStorage>();
    KZClassTypes::InstallFactories<KZDownloadableContent, SteamDownloadableContent,
                                   SteamDownloadableContentMap>();
    KZClassTypes::InstallFactories<KZOnlineManager>();
}
