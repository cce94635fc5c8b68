#include "game/ui/components/minileaderboard.h"

#include "engine/messages/kzmessage.h"
#include "engine/online/kzleaderboards.h"
#include "engine/online/kzonlinemanager.h"
#include "game/core/descriptions/loadoutdescription.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/core/progress/gameleaderboards.h"
#include "game/ui/components/leaderboardanswer.h"
#include "game/ui/gameui.h"

#include <algorithm>

namespace {

constexpr u32 cMostEntries = 5;
constexpr u32 cMostFriends = 500;

} // namespace

void MiniLeaderboard::SetLeaderboard(const KZString& missionId, const KZString& loadoutId,
                                     const KZString& difficultyId) {
    // There is no board before the player has chosen a mission and a mode.
    if (missionId.IsEmpty() || loadoutId.IsEmpty() ||
        (missionId == mMissionId && loadoutId == mLoadoutId && difficultyId == mDifficultyIds[0]))
        return;
    mMissionId = missionId;
    mLoadoutId = loadoutId;
    mDifficultyIds = {difficultyId};
    for (const DifficultyDescription* difficulty : gpGameUI->GetDifficulties()) {
        if (difficulty->mId != difficultyId)
            mDifficultyIds.insert(mDifficultyIds.begin() + 1, difficulty->mId);
    }
    mStep = 0;
    mIsAskingForFriends = false;
    mEntries.clear();
    Request();
}

void MiniLeaderboard::Request() {
    KZLeaderboards* leaderboards = gpOnlineManager->GetLeaderboards();
    const KZString name =
        GameLeaderboards::MakeLeaderboardName(mMissionId, mLoadoutId, mDifficultyIds[mStep]);
    const char* description = GameLeaderboards::cTemplateName;
    mRequestId = mIsAskingForFriends
                     ? leaderboards->RequestUserEntries(name, description, 0, cMostFriends, GetHandle())
                     : leaderboards->RequestEntriesAroundUser(name, description, 0, 0, GetHandle());
    if (mRequestId == 0)
        Publish("$ERROR_LEADERBOARD_QUERY_FAILED");
}

void MiniLeaderboard::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::LeaderboardDataReady)
        OnLeaderboardDataReady(message);
    if (!message->IsHandled())
        KZMessageTarget::HandleMessage(message);
}

void MiniLeaderboard::OnLeaderboardDataReady(const KZMessage* message) {
    const LeaderboardAnswer answer = LeaderboardAnswer::Read(message);
    if (!answer.mListener)
        return Publish(answer.mError);
    if (!answer.IsFor(mRequestId))
        return;
    mIsServerSilent = answer.mListener->IsServerSilent();
    const u32 wanted = mIsAskingForFriends ? cMostEntries : 1;
    for (u32 i = 0; i < answer.mListener->GetNumEntries() && mEntries.size() < wanted; ++i) {
        const KZLeaderboardEntry& entry = *answer.mListener->GetEntry(i);
        if (std::ranges::none_of(mEntries,
                                 [&](const Entry& held) { return held.mEntry.mUserId == entry.mUserId; }))
            mEntries.push_back({entry, mDifficultyIds[mStep]});
    }
    if (mEntries.size() < wanted && mStep + 1 < mDifficultyIds.size())
        ++mStep;
    else if (!std::exchange(mIsAskingForFriends, true))
        mStep = 0;
    else
        return Publish(mEntries.empty() ? cNoLeaderboardEntries : "");
    Request();
}

void MiniLeaderboard::Publish(const char* error) {
    if (mClip.IsUndefined())
        return;
    KZArray<Entry> entries = *error ? KZArray<Entry>() : mEntries;
    std::ranges::stable_sort(entries, {}, [](const Entry& entry) {
        return std::pair(-entry.mEntry.mScore, entry.mEntry.mGlobalRank);
    });
    KZString mapName, mapMode, mapType;
    if (const MissionDescription* mission = gpGameUI->FindMissionDescription(mMissionId)) {
        const MissionDescription* parent = gpGameUI->FindParentMission(*mission);
        mapName = (parent ? parent : mission)->mNameStringTableId;
        mapMode = parent ? mission->mNameStringTableId : "$STORY";
        if (const LoadoutDescription* loadout = gpGameUI->FindLoadoutDescription(mLoadoutId))
            mapType = loadout->mStringIdName;
    }
    const KZFlashValue objects = KZToFlashArray(entries, [](const Entry& entry) {
        return MakeLeaderboardEntryObject(entry.mEntry, entry.mDifficultyId);
    });
    KZInvoke(mClip, "OnLeaderboardEntriesReceived",
             KZMakeFlashObject({{"message", error},
                                {"mapname", mapName},
                                {"mapmode", mapMode},
                                {"maptype", mapType},
                                {"difficulty", mDifficultyIds[0]},
                                {"entries", objects},
                                {"isServerSilent", mIsServerSilent}}));
}
