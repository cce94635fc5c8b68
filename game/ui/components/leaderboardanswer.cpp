#include "game/ui/components/leaderboardanswer.h"

#include "engine/messages/kzpost.h"
#include "engine/online/kzleaderboards.h"
#include "engine/online/kzonlinemanager.h"
#include "game/core/progress/gameleaderboards.h"

LeaderboardAnswer LeaderboardAnswer::Read(const KZMessage* message) {
    constexpr const char* cNotFound = "$ERROR_LEADERBOARD_NOT_FOUND";
    const auto* data = KZRead<MessageType::LeaderboardDataReady>(message);
    if (!data)
        return {.mError = cNotFound};
    const auto& [name, requestId, statusNumber] = *data;
    const LeaderboardListener* listener = gpOnlineManager->GetLeaderboards()->FindLeaderboard(name);
    if (!listener)
        return {.mError = cNotFound};
    const auto status = static_cast<LeaderboardListenerStatus>(statusNumber);
    if (status != LeaderboardListenerStatus::Ready) {
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Verbose, "Leaderboard query for: (%s) %s",
                    name.GetUtf8Ptr(), KZDescribeLeaderboardFailure(status).GetUtf8Ptr());
        return {.mError = status == LeaderboardListenerStatus::NotFound ? cNotFound
                                                                        : "$ERROR_LEADERBOARD_QUERY_FAILED"};
    }
    KZLogPrintf(
        KZLogCategory::UI, KZLogLevel::Verbose,
        "Received leaderboard data for: %s (%llu), total leaderboard entry count = %d; downloaded entry "
        "count = %d",
        name.GetUtf8Ptr(), static_cast<unsigned long long>(listener->GetHandle()),
        listener->GetTotalEntryCount(), listener->GetNumEntries());
    return {listener, requestId};
}

bool LeaderboardAnswer::IsFor(u32 requestId) const {
    if (mRequestId != requestId)
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Verbose,
                    "Leaderboard query for: (%s) returned with mismatched request id; expected id = %u, "
                    "returned id = %u",
                    mListener->GetName().GetUtf8Ptr(), requestId, mRequestId);
    return mRequestId == requestId;
}

KZFlashValue MakeLeaderboardEntryObject(const KZLeaderboardEntry& entry, const KZString& difficultyId) {
    const std::optional<LeaderboardBlobData> details = LeaderboardBlobData::FromEntry(entry);
    return KZMakeFlashObject({{"rank", entry.mGlobalRank},
                              {"user", entry.mUserName},
                              {"score", GameLeaderboards::FormatScore(entry.mScoreText)},
                              {"diff", difficultyId},
                              {"isOwn", entry.mUserId == gpOnlineManager->GetCurrentUser()->GetUserId()},
                              {"lost", details && details->IsDefeat()}});
}
