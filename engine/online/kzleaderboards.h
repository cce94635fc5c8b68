#pragma once

// Uploads scores and downloads ranges of entries. Leaderboards are described by ".kzlbs" assets; a description
// is either one leaderboard or a template for many.
//
// To read entries, call one of the Request functions with your own handle and keep the id that it returns (0
// means refused). LeaderboardDataReady then brings the leaderboard's name, that id and the listener's status.
// If the status is Ready, FindLeaderboard(name) holds the entries until the message has been handled.

#include "engine/online/kzonlinefeature.h"
#include "engine/online/leaderboardlistener.h"

class KZLeaderboards : public KZOnlineFeature {
public:
    ~KZLeaderboards() override;

    virtual bool IsAvailable() const { return false; }

    // Logs an error and returns null for a name without a listener.
    LeaderboardListener* FindLeaderboard(const KZString& name) const;
    // Returns null if neither name is that of a description.
    LeaderboardListener* FindOrCreateListener(const KZString& name, const KZString& descriptionName,
                                              bool requestOwnEntry, RuntimeHandle requester);

    u32 RequestOwnEntry(LeaderboardListener* listener, RuntimeHandle requester);
    // Requests the ranks from start to start + count. The count is limited to 100.
    u32 RequestEntries(const KZString& name, const KZString& descriptionName, u32 start, u32 count,
                       RuntimeHandle requester);
    u32 RequestEntriesAroundUser(const KZString& name, const KZString& descriptionName, u32 before, u32 after,
                                 RuntimeHandle requester);
    // Requests the user's own entry and those of up to 99 friends, beginning at index `start` of the friends
    // list.
    u32 RequestUserEntries(const KZString& name, const KZString& descriptionName, u32 start, u32 count,
                           RuntimeHandle requester);

    // Refuses the tag 0 and a leaderboard without a listener. Uploads are sent after MarkRequestsPending.
    bool QueueUpload(const KZString& name, u64 tag, const KZLeaderboardUploadData& data);
    void MarkRequestsPending() { mUploadsPending = true; }

    void GetAllDescriptions(KZArray<KZLeaderboardDescription*>* descriptions);
    KZLeaderboardDescription* FindDescription(const KZString& name);

    void Initialize() override;
    void OnLoadComplete() override;
    void Update(f32 deltaTime) override;
    void Shutdown() override;

protected:
    virtual std::unique_ptr<LeaderboardListener> MakeListener(const KZString& name,
                                                              const KZString& descriptionName);

private:
    struct Upload {
        LeaderboardListener* mListener;
        KZLeaderboardUploadData mData;
    };

    void CreateListenersForDescriptions();
    LeaderboardListener* CreateLeaderboardListener(const KZString& name, const KZString& descriptionName,
                                                   bool createIfMissing);
    LeaderboardListener* CreateListener(const KZString& name, const KZString& descriptionName,
                                        KZLeaderboardDescription* description, bool createIfMissing);
    u32 QueueRequest(KZLeaderboardRequestKind kind, LeaderboardListener* listener, RuntimeHandle requester,
                     u32 rangeStart, u32 rangeEnd);
    void StartNextRequest();
    void SendUploads();

    KZArray<KZAsset*> mDescriptionAssets; // this object holds a reference to each
    KZMap<KZString, std::unique_ptr<LeaderboardListener>> mListeners;
    u32 mNextRequestId = 1;
    LeaderboardListener* mBusyListener = nullptr; // serves the one download that is in flight
    KZDeque<KZLeaderboardRequest> mRequestQueue;
    KZArray<Upload> mUploads;
    bool mUploadsPending = false;

    KZ_CLASS(KZLeaderboards, KZOnlineFeature)
};
