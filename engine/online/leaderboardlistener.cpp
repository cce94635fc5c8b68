/*
 * Holds the part of a leaderboard listener that needs no particular service: it binds a
 * description, packs a score's details and reports to the requester. Sending requests and uploads
 * is left to derived classes. Notify reads mStatus and mCurrentRequest when it is called, so both
 * must be up to date by then.
 */
#include "engine/online/leaderboardlistener.h"

#include "engine/fileio/kzstream.h"
#include "engine/messages/kzpost.h"
#include "engine/online/kzleaderboarddescription.h"

#include <algorithm>

LeaderboardListener::LeaderboardListener(const KZString& name, const KZString& descriptionName)
    : mName(name), mDescriptionName(descriptionName) {}

LeaderboardListener::~LeaderboardListener() = default;

void LeaderboardListener::Initialize(const KZString& name, KZLeaderboardDescription* description,
                                     bool /*createIfMissing*/) {
    SetDescription(name, description);
}

void LeaderboardListener::SetDescription(const KZString& name, KZLeaderboardDescription* description) {
    KZ_ASSERT(description, "Invalid Leaderboard description");
    mDescription = description;
    mName = name.IsEmpty() ? mDescriptionName : name;
}

KZLeaderboardDescription* LeaderboardListener::GetDescription() const {
    return mDescription;
}

void LeaderboardListener::UploadScore(KZLeaderboardUploadMethod method, i32 score, const KZStream& details,
                                      u64 customDataHandle) {
    KZLeaderboardUploadData data{score, method, customDataHandle};
    // The limit is applied in 64 bits, before the cast. With the position at 300, only the first
    // 256 bytes are sent.
    data.mDetailByteCount = static_cast<u32>(std::min<u64>(details.GetPosition(), data.mDetails.size()));
    std::copy_n(details.GetBuffer(), data.mDetailByteCount, data.mDetails.begin());
    UploadScore(data);
}

void LeaderboardListener::Notify(bool endRequest) {
    // Only the kind is cleared. The requester and its id remain, because the message below needs
    // them.
    if (endRequest)
        mCurrentRequest.mKind = KZLeaderboardRequestKind::None;
    if (mCurrentRequest.mRequester != cNoHandle)
        KZPostDelayed<MessageType::LeaderboardDataReady>(cNextUpdate, cNoHandle, mCurrentRequest.mRequester,
                                                         mName, mCurrentRequest.mRequestId,
                                                         static_cast<u32>(mStatus));
}

KZString KZDescribeLeaderboardFailure(LeaderboardListenerStatus status) {
    if (status == LeaderboardListenerStatus::Failed)
        return "failed.";
    if (status == LeaderboardListenerStatus::NotFound)
        return "failed; leaderboard not found.";
    // The remaining statuses appear as their enum value, so Uploading gives "status = 4".
    return KZFormat("returned with listener status not ready; status = %d", static_cast<int>(status));
}
