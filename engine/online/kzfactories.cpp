#include "engine/fileio/kzclasstypes.h"
#include "engine/online/kzachievementdescription.h"
#include "engine/online/kzleaderboarddescription.h"
#include "engine/online/steamdownloadablecontentmap.h"

void InstallOnlineFactories() {
    KZClassTypes::InstallFactories<KZAchievementTask, KZMetaAchievementTask, KZAchievementDescription>();
    KZClassTypes::InstallFactories<KZLeaderboardColumnDescription, KZLeaderboardDescription,
                                   KZLeaderboardDescriptions>();
    KZClassTypes::InstallFactories<SteamDownloadableContentMap>();
}
