#pragma once

// The campaign, chapter and mission that a player would like to play over the network. Three options hold them.

#include "engine/networking/kznetworkgame.h"
#include "engine/utilities/kzcommandlineargs.h"

constexpr const char* cAnyId = "any";

// The options, each with its key in a lobby's data.
constexpr std::pair<KZOption, const char*> cMissionWishKeys[] = {{KZOption::MpCampaignId, "campaignid"},
                                                                 {KZOption::MpChapterId, "chapterid"},
                                                                 {KZOption::MpMissionId, "missionid"}};

// Writes the options to the current lobby, under keys that begin with the prefix.
void PublishMissionWish(const char* prefix);
// The first pass asks for exactly this wish. The later ones relax the mission, and then the chapter.
KZNetworkGame::FilterPasses MakeSearchPasses(const KZString& campaignId, const KZString& chapterId,
                                             const KZString& missionId);
