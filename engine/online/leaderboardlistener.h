#pragma once

// The game's view of one leaderboard, with its status and the entries of its last download. KZLeaderboards
// owns the listeners and passes them their requests.

#include "engine/allocator/kzcontainers.h"
#include "engine/core/kzruntimehandle.h"
#include "engine/utilities/kzsafeptr.h"
#include "engine/utilities/kzstring.h"

#include <array>

class LeaderboardListener;
struct KZLeaderboardDescription;

enum class KZLeaderboardRequestKind : u32 { Global = 4, AroundUser = 5, Users = 6, None = 0xFFFFFFFF };
enum class KZLeaderboardUploadMethod : u32 { KeepBest = 1, Force = 2 };

// The third value of the message LeaderboardDataReady.
enum class LeaderboardListenerStatus : u32 { Ready, Failed, NotFound, Finding, Uploading, Downloading };

using KZLeaderboardDetails = std::array<u8, 256>;

struct KZLeaderboardRequest {
    KZLeaderboardRequestKind mKind = KZLeaderboardRequestKind::None;
    LeaderboardListener* mListener = nullptr;
    RuntimeHandle mRequester = cNoHandle; // receives LeaderboardDataReady
    i32 mRangeStart = 0;                  // the first rank, or the number of ranks before the user's
    i32 mRangeEnd = 0;                    // the last rank, or the number of ranks after the user's
    u32 mRequestId = 0;
};

struct KZLeaderboardUploadData {
    i64 mScore = 0; // only the low 32 bits are stored
    KZLeaderboardUploadMethod mMethod = KZLeaderboardUploadMethod::KeepBest;
    u64 mCustomDataHandle = 0; // a shared file to attach to the entry
    KZLeaderboardDetails mDetails{};
    u32 mDetailByteCount = 0;
};

struct KZLeaderboardEntry {
    i32 mGlobalRank = 0; // starts at 1
    u64 mUserId = 0;
    KZString mUserName;
    i64 mScore = 0;
    u64 mCustomDataHandle = 0;
    KZString mScoreText;
    u32 mDetailByteCount = 0;
    KZLeaderboardDetails mDetails{};
};

class LeaderboardListener {
public:
    static constexpr u64 cNoLeaderboardHandle = ~u64{0};

    LeaderboardListener(const KZString& name, const KZString& descriptionName);
    virtual ~LeaderboardListener();

    virtual void Initialize(const KZString& name, KZLeaderboardDescription* description,
                            bool createIfMissing);
    virtual void StartRequest(const KZLeaderboardRequest& request) = 0;
    virtual void UploadScore(const KZLeaderboardUploadData& data) = 0;
    // Uploads the bytes from the stream's start to its position as the details.
    void UploadScore(KZLeaderboardUploadMethod method, i32 score, const KZStream& details,
                     u64 customDataHandle);
    virtual void AttachCustomData(u64 handle) = 0;
    // Posts CustomLeaderboardData with the handle that the user has attached.
    virtual void RequestUserData(u64 userId) = 0;

    // Posts LeaderboardDataReady to the latest requester in the next update.
    void Notify(bool endRequest);

    const KZString& GetName() const { return mName; }
    KZLeaderboardDescription* GetDescription() const;
    LeaderboardListenerStatus GetStatus() const { return mStatus; }
    u64 GetHandle() const { return mHandle; }
    bool HasHandle() const { return mHandle != 0 && mHandle != cNoLeaderboardHandle; }

    u32 GetNumEntries() const { return static_cast<u32>(mEntries.size()); }
    // Returns null if the index is out of range.
    const KZLeaderboardEntry* GetEntry(u32 index) const {
        return index < mEntries.size() ? &mEntries[index] : nullptr;
    }
    // Returns the user's entry from the last download that included it. The user's uploads also update its
    // score.
    const KZLeaderboardEntry& GetOwnEntry() const { return mOwnEntry; }
    i32 GetTotalEntryCount() const { return mTotalEntryCount; }
    // Whether the last download holds only what this machine knows, because the server has not answered.
    bool IsServerSilent() const { return mIsServerSilent; }

protected:
    friend class KZLeaderboards;

    void SetDescription(const KZString& name, KZLeaderboardDescription* description);

    KZString mName;
    KZString mDescriptionName;
    KZSafePtr<KZLeaderboardDescription> mDescription;
    LeaderboardListenerStatus mStatus = LeaderboardListenerStatus::Ready;
    u64 mHandle = cNoLeaderboardHandle;
    KZLeaderboardRequest mCurrentRequest;
    KZArray<u64> mUsers; // for a request of the kind Users
    KZLeaderboardEntry mOwnEntry;
    KZArray<KZLeaderboardEntry> mEntries;
    i32 mTotalEntryCount = 0;
    bool mIsServerSilent = false;
};

// Returns the end of a log line about a failed request, such as "failed; leaderboard not found."
KZString KZDescribeLeaderboardFailure(LeaderboardListenerStatus status);
