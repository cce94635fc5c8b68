#include "game/ui/multiplayer/missionwish.h"

#include "engine/online/kzlobbies.h"

void PublishMissionWish(const char* prefix) {
    if (KZLobby* lobby = KZGetCurrentLobby()) {
        for (const auto& [option, key] : cMissionWishKeys)
            lobby->SetLobbyData(KZString(prefix) + key, gpCommandLineArgs->GetParameter(option),
                                KZGetLocalUserId());
    }
}

KZNetworkGame::FilterPasses MakeSearchPasses(const KZString& campaignId, const KZString& chapterId,
                                             const KZString& missionId) {
    // An empty value means no filter. Relaxing "any" therefore matches every lobby, and relaxing an id matches the
    // lobbies that accept any.
    const auto relax = [](const KZString& id) { return KZString(id == cAnyId ? "" : cAnyId); };
    KZNetworkGame::FilterPasses passes(3);
    for (u32 i = 0; i < passes.size(); ++i) {
        const std::pair<const char*, KZString> filters[] = {
            {"version", KZNetworkGame::GetNetworkVersion()},
            {"joinstatus", "open"},
            {"campaignid", campaignId},
            {"chapterid", i >= 2 ? relax(chapterId) : chapterId},
            {"missionid", i >= 1 ? relax(missionId) : missionId}};
        for (const auto& [key, value] : filters) {
            KZStringPair& filter = passes[i].emplace_back();
            filter.mKey = key;
            filter.mValue = value;
        }
    }
    return passes;
}
