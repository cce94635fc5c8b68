/*
 * Runs a leaderboard listener on top of the online client: it finds the board, uploads scores,
 * attaches custom data and downloads entries. The public methods start a request and return, and
 * the matching callback records the outcome later. All operations share mStatus, which moves from
 * Finding, Uploading or Downloading to Ready or to a failure. Initialize has to succeed first,
 * because the other operations refuse to run without a handle. The listener uses the client
 * without testing it for null, so it relies on the check in MakeListener and on the client staying
 * in place afterwards.
 */
#include "engine/online/kzsteamleaderboards.h"

#include "engine/messages/kzpost.h"
#include "host/online/client.h"

#include <algorithm>
#include <cinttypes>

namespace online = host::online;
using Status = LeaderboardListenerStatus;

namespace {

constexpr KZLogCategory cLog = KZLogCategory::Online;

// Builds the engine's entry from the client's one. An empty user name becomes "Unknown", so the
// display has something to show.
KZLeaderboardEntry Convert(const online::LeaderboardEntry& source) {
    KZLeaderboardEntry entry;
    entry.mGlobalRank = source.rank;
    entry.mUserId = source.user.id;
    entry.mUserName = source.user.name.empty() ? "Unknown" : source.user.name.c_str();
    entry.mScore = source.score;
    entry.mScoreText = KZFormat("%d", source.score);
    entry.mCustomDataHandle = source.attachment;
    // The copy is limited by the fixed size of mDetails. Ten source bytes give a count of 10 if
    // the array has room for them; a longer source is cut off at the array's size. Bytes past the
    // count are not filled in here, so a reader has to stop at mDetailByteCount.
    entry.mDetailByteCount = static_cast<u32>(std::min(source.details.size(), entry.mDetails.size()));
    std::copy_n(source.details.begin(), entry.mDetailByteCount, entry.mDetails.begin());
    return entry;
}

} // namespace

// Returns null when there is no online client, so the caller has to be ready to get no listener.
std::unique_ptr<LeaderboardListener> KZSteamLeaderboards::MakeListener(const KZString& name,
                                                                       const KZString& descriptionName) {
    return IsAvailable() ? std::make_unique<SteamLeaderboardListener>(name, descriptionName) : nullptr;
}

// Sets the status before notifying, so that whoever reacts to the notification reads the new
// value. A successful StartRequest also ends with Notify(true), so the argument does not tell
// failure from success; mStatus does.
void SteamLeaderboardListener::Fail(Status status) {
    mStatus = status;
    Notify(true);
}

// Starts the search for the board and returns with the status at Finding; no other operation can
// work until OnFindLeaderboard has stored the handle. The callback captures this, as do the other
// callbacks here, so the listener must still exist when it runs.
void SteamLeaderboardListener::Initialize(const KZString& name, KZLeaderboardDescription* description,
                                          bool createIfMissing) {
    SetDescription(name, description);
    mStatus = Status::Finding;
    const auto onFind = [this](const Response& response) { OnFindLeaderboard(response); };
    mFindCall = createIfMissing
                    ? KZGetOnlineClient()->FindOrCreateLeaderboard(mName.GetUtf8Ptr(), onFind)
                    : KZGetOnlineClient()->Read(online::FindLeaderboard{mName.GetUtf8Ptr()}, onFind);
}

void SteamLeaderboardListener::OnFindLeaderboard(const Response& response) {
    if (response.IsOk()) {
        KZLogPrintf(cLog, KZLogLevel::Verbose, "Found leaderboard: (%s) description: (%s)",
                    mName.GetUtf8Ptr(), mDescriptionName.GetUtf8Ptr());
        // Success changes the handle and the status without a notification, so a caller learns of
        // it by looking at the status. Failures do notify, through Fail.
        mHandle = response.handle;
        mStatus = Status::Ready;
        return;
    }
    // A board that does not exist is told apart from a request that went wrong: the first ends as
    // NotFound, the second as Failed.
    const bool isMissing = response.status == online::Status::NotFound;
    KZLogPrintf(cLog, KZLogLevel::Warning,
                isMissing ? "Failed to find leaderboard: %s description: %s"
                          : "Leaderboard find failed: %s description: %s",
                mName.GetUtf8Ptr(), mDescriptionName.GetUtf8Ptr());
    Fail(isMissing ? Status::NotFound : Status::Failed);
}

// Uploads.

void SteamLeaderboardListener::UploadScore(const KZLeaderboardUploadData& data) {
    // Without a handle nothing is sent, and the listener ends as NotFound. The caller still hears
    // about it, because Fail notifies.
    if (!KZ_ASSERT(HasHandle(),
                   "UploadScore invoked on leaderboard that has not been initialized: %s description: %s",
                   mName.GetUtf8Ptr(), mDescriptionName.GetUtf8Ptr()))
        return Fail(Status::NotFound);

    // The details are rounded up to whole 32-bit words.
    const size_t size = (std::min<size_t>(data.mDetailByteCount, data.mDetails.size()) + 3) / 4 * 4;
    // With 5 detail bytes the size is (5 + 3) / 4 * 4 = 8, with 8 it stays 8 and with 0 it stays
    // 0. The extra bytes are read from mDetails itself, so the array's size has to be a multiple
    // of four for the rounding to stay inside it. The score is narrowed to 32 bits, and the third
    // value is false only for a forced upload.
    const online::UploadScore upload{mName.GetUtf8Ptr(), static_cast<i32>(data.mScore),
                                     data.mMethod != KZLeaderboardUploadMethod::Force,
                                     std::string(data.mDetails.begin(), data.mDetails.begin() + size)};
    // The status is set before the request is made, so a result that came at once would not be
    // overwritten by Uploading. The callback holds its own copy of data, since the caller's may be
    // gone by then.
    mStatus = Status::Uploading;
    mUploadCall = KZGetOnlineClient()->Write(
        upload, [this, data](const Response& response) { OnScoreUploaded(response, data); });
}

// Second half of UploadScore. A failed upload leaves mOwnEntry as it was and skips the custom
// data.
void SteamLeaderboardListener::OnScoreUploaded(const Response& response,
                                               const KZLeaderboardUploadData& data) {
    if (!response.IsOk()) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "Leaderboard score upload failed: (%s); description: (%s)",
                    mName.GetUtf8Ptr(), mDescriptionName.GetUtf8Ptr());
        return Fail(Status::Failed);
    }
    KZLogPrintf(cLog, KZLogLevel::Verbose, "Upload Leaderboard Score success: (%s); description: (%s)",
                mName.GetUtf8Ptr(), mDescriptionName.GetUtf8Ptr());
    mStatus = Status::Ready;
    // The same narrowing as in the upload, so that the local score equals the one that was sent.
    // If the own score is 900 and 700 is uploaded, it stays 900; with Force it becomes 700. The
    // rank in mOwnEntry is not touched until entries are downloaded again.
    const i64 score = static_cast<i32>(data.mScore);
    mOwnEntry.mScore =
        data.mMethod == KZLeaderboardUploadMethod::Force ? score : std::max(score, mOwnEntry.mScore);
    // The attachment follows the score, so the status goes from Ready straight back to Uploading
    // when there is a custom data handle.
    if (data.mCustomDataHandle)
        AttachCustomData(data.mCustomDataHandle);
}

// Called directly or as the last step of an upload. A missing board takes precedence over a bad
// handle: if both are wrong, the status is NotFound, and a zero handle on a found board gives
// Failed.
void SteamLeaderboardListener::AttachCustomData(u64 handle) {
    if (!HasHandle() || handle == 0) {
        KZLogPrintf(cLog, KZLogLevel::Error,
                    "Attempted to attach custom content %s - Leaderboard: %s (%" PRIu64
                    "), contentID: %" PRIu64,
                    HasHandle() ? "with an invalid contentID" : "to an uninitialized leaderboard",
                    mName.GetUtf8Ptr(), mHandle, handle);
        return Fail(HasHandle() ? Status::Failed : Status::NotFound);
    }
    mStatus = Status::Uploading;
    mAttachCall = KZGetOnlineClient()->Write(online::AttachFile{mName.GetUtf8Ptr(), handle},
                                             [this](const Response& response) { OnUGCSet(response); });
}

// Records the outcome without a notification, in contrast to Fail. A failure does not undo the
// score that was uploaded before, but it leaves the status at Failed, and RequestUserData then
// declines until another operation brings it back to Ready.
void SteamLeaderboardListener::OnUGCSet(const Response& response) {
    mStatus = response.IsOk() ? Status::Ready : Status::Failed;
    if (response.IsOk())
        KZLogPrintf(cLog, KZLogLevel::Info, "Attach leaderboard (%s) description: (%s) custom data success",
                    mName.GetUtf8Ptr(), mDescriptionName.GetUtf8Ptr());
    else
        KZLogPrintf(cLog, KZLogLevel::Error,
                    "Failed to attach leaderboard (%s) description: (%s) DLC. Error: %d", mName.GetUtf8Ptr(),
                    mDescriptionName.GetUtf8Ptr(), static_cast<int>(response.status));
}

// Downloads.

void SteamLeaderboardListener::RequestUserData(u64 userId) {
    // Looks up one user's entry to get at the custom data attached to it. The entries list is not
    // changed; the results go out as messages from OnLeaderboardDownloadedByUser.
    const char* name = mName.GetUtf8Ptr();
    if (!HasHandle() || userId == 0) {
        KZLogPrintf(cLog, KZLogLevel::Error,
                    "Requesting custom leaderboard user data with %s - Leaderboard: %s (%" PRIu64
                    "), UserID: %" PRIu64,
                    HasHandle() ? "an invalid userID" : "an uninitialized leaderboard", name, mHandle,
                    userId);
        return Fail(HasHandle() ? Status::Failed : Status::NotFound);
    }
    // Another operation may still be running. The status is left alone, so if it was Downloading
    // it remains so and that operation can finish; the caller is merely notified.
    if (mStatus != Status::Ready) {
        KZLogPrintf(cLog, KZLogLevel::Warning,
                    "Leaderboard listener not ready - Leaderboard: %s (%" PRIu64 ")), status: (%d)", name,
                    mHandle, static_cast<int>(mStatus));
        return Notify(true);
    }
    KZLogPrintf(cLog, KZLogLevel::Info,
                "Requesting custom leaderboard user data - Leaderboard: %s (%" PRIu64 "), UserID: %" PRIu64,
                name, mHandle, userId);
    mStatus = Status::Downloading;
    mUserDataCall = KZGetOnlineClient()->Read(
        online::ReadUsers{name, {userId}},
        [this](const Response& response) { OnLeaderboardDownloadedByUser(response); });
}

// An answer without entries is logged as an error but still ends as Ready, since the request
// itself worked. Only a failed response goes through Fail.
void SteamLeaderboardListener::OnLeaderboardDownloadedByUser(const Response& response) {
    if (!response.IsOk() || response.entries.empty())
        KZLogPrintf(cLog, KZLogLevel::Error,
                    "OnLeaderboardDownloadedByUser %s - Leaderboard: %s (%" PRIu64 ")",
                    response.IsOk() ? "returned no matches" : "IOError", mName.GetUtf8Ptr(), mHandle);
    if (!response.IsOk())
        return Fail(Status::Failed);
    mStatus = Status::Ready;
    // Posts one CustomLeaderboardData message for each entry with an attachment. An entry without
    // one produces a log line and no message, so a subscriber must not count on getting an answer.
    for (const online::LeaderboardEntry& entry : response.entries) {
        if (entry.attachment)
            KZPost<MessageType::CustomLeaderboardData>(cNoHandle, cSubscribers, entry.attachment);
        else
            KZLogPrintf(
                cLog, KZLogLevel::Warning,
                "We did not find any custom user data associated with this user's leaderboard entry  - "
                "Leaderboard: (%s) description: (%s) (%" PRIu64 "), UserID: %" PRIu64,
                mName.GetUtf8Ptr(), mDescriptionName.GetUtf8Ptr(), mHandle, entry.user.id);
    }
}

void SteamLeaderboardListener::StartRequest(const KZLeaderboardRequest& request) {
    const char* name = mName.GetUtf8Ptr();
    // The request is stored before the handle is tested, so mCurrentRequest describes the latest
    // attempt even if it was refused.
    mCurrentRequest = request;
    if (!HasHandle()) {
        KZLogPrintf(cLog, KZLogLevel::Error,
                    "Requesting leaderboard entries with an uninitialized leaderboard - Leaderboard: (%s) "
                    "description: (%s) (%" PRIu64 ")",
                    name, mDescriptionName.GetUtf8Ptr(), mHandle);
        return Fail(Status::NotFound);
    }
    KZLogPrintf(cLog, KZLogLevel::Info,
                "Requesting leaderboard entries - Leaderboard: (%s) description: (%s) (%" PRIu64
                "), method= %d, count1= %d, count2= %d",
                name, mDescriptionName.GetUtf8Ptr(), mHandle, static_cast<int>(request.mKind),
                request.mRangeStart, request.mRangeEnd);

    // Reading by rank is the default, and the other two kinds replace it. For AroundUser the start
    // is negated: 4 and 5 become the range -4 to 5 around the user. For Users the range is ignored
    // and the ids in mUsers are read.
    online::Request read = online::ReadRanks{name, request.mRangeStart, request.mRangeEnd};
    if (request.mKind == KZLeaderboardRequestKind::AroundUser)
        read = online::ReadRanks{name, -request.mRangeStart, request.mRangeEnd, true};
    else if (request.mKind == KZLeaderboardRequestKind::Users)
        read = online::ReadUsers{name, {mUsers.begin(), mUsers.end()}};
    mStatus = Status::Downloading;
    mEntriesCall = KZGetOnlineClient()->Read(
        std::move(read), [this](const Response& response) { OnLeaderboardScoresDownloaded(response); });
}

// Replaces the entries with the downloaded ones and then notifies. All failures return before any
// member but the status changes, so the entries and total of an earlier download survive them.
void SteamLeaderboardListener::OnLeaderboardScoresDownloaded(const Response& response) {
    const char* name = mName.GetUtf8Ptr();
    // The answer has to carry the handle this listener holds; entries of another board would
    // otherwise be taken for its own.
    if (!response.IsOk() || response.handle != mHandle) {
        KZLogPrintf(cLog, KZLogLevel::Error,
                    "OnLeaderboardRequestDownloaded: %s - Leaderboard: %s (%" PRIu64 ")",
                    response.IsOk() ? "Invalid Leaderboard Id error" : "IOError", name, mHandle);
        return Fail(Status::Failed);
    }
    mTotalEntryCount = response.totalEntries;
    mIsServerSilent = response.isServerSilent;
    KZLogPrintf(cLog, KZLogLevel::Verbose,
                "Leaderboard: Name: (%s) ID: (%" PRIu64
                "), Total entry count = %d, Downloaded entry count = %zu",
                name, mHandle, mTotalEntryCount, response.entries.size());
    // An empty leaderboard is what every new player finds, so this is no error.
    if (response.entries.empty())
        KZLogPrintf(
            cLog, KZLogLevel::Verbose,
            "OnLeaderboardScoresDownloaded returned no matches - Leaderboard: Name: (%s) , ID: (%" PRIu64 ")",
            name, mHandle);

    // The old entries go even when none arrive, so an empty answer leaves an empty list. During
    // the loop the size of mEntries is the index of the entry being added, starting at 0.
    mEntries.clear();
    for (const online::LeaderboardEntry& source : response.entries) {
        const KZLeaderboardEntry entry = Convert(source);
        KZLogPrintf(cLog, KZLogLevel::Verbose,
                    "leaderboard entry  - Leaderboard: Name: (%s) ID: (%" PRIu64 "), UserID: %" PRIu64
                    " %s, index = %zu, GlobalRank = %d, Score = %" PRId64 ",  blobBytesValid = %d",
                    name, mHandle, entry.mUserId, entry.mUserName.GetUtf8Ptr(), mEntries.size(),
                    entry.mGlobalRank, entry.mScore, entry.mDetailByteCount);
        KZLogPrintf(cLog, KZLogLevel::Verbose, "    custom data handle = %" PRIu64 " 0x%" PRIx64,
                    entry.mCustomDataHandle, entry.mCustomDataHandle);
        mEntries.push_back(entry);
        // If the player is not among the entries, mOwnEntry keeps its earlier value, for example
        // the score set by an upload.
        if (entry.mUserId == KZGetOnlineClient()->GetUser().id)
            mOwnEntry = entry;
    }
    // Comes after the loop, so that whoever is notified finds the list complete and the status
    // Ready.
    mStatus = Status::Ready;
    Notify(true);
}
