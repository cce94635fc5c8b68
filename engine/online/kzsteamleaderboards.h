/*
 * Declares a leaderboard listener whose requests end in private callbacks, and the factory that
 * creates such listeners while an online client exists.
 */
#pragma once

// The implementation of leaderboards that uses the online client.

#include "engine/online/kzleaderboards.h"

// The public methods start requests and the On... methods receive the results. Callers follow
// progress through the status inherited from the base class.
class SteamLeaderboardListener : public LeaderboardListener {
public:
    using LeaderboardListener::LeaderboardListener;
    using LeaderboardListener::UploadScore;

    void Initialize(const KZString& name, KZLeaderboardDescription* description,
                    bool createIfMissing) override;
    void StartRequest(const KZLeaderboardRequest& request) override;
    void UploadScore(const KZLeaderboardUploadData& data) override;
    void AttachCustomData(u64 handle) override;
    void RequestUserData(u64 userId) override;

private:
    using Response = host::online::Response;

    void OnFindLeaderboard(const Response& response);
    void OnScoreUploaded(const Response& response, const KZLeaderboardUploadData& data);
    void OnUGCSet(const Response& response);
    void OnLeaderboardDownloadedByUser(const Response& response);
    void OnLeaderboardScoresDownloaded(const Response& response);
    // Ends an operation with the given status and notifies.
    void Fail(LeaderboardListenerStatus status);

    // One slot for each kind of request, so starting one kind does not replace the call object of
    // another. They still share one status.
    KZOnlineCall mFindCall, mUploadCall, mAttachCall, mUserDataCall, mEntriesCall;
};

class KZSteamLeaderboards : public KZLeaderboards {
public:
    // Asks for the client anew at each call, so the answer can change while the game runs.
    bool IsAvailable() const override { return KZGetOnlineClient() != nullptr; }

protected:
    std::unique_ptr<LeaderboardListener> MakeListener(const KZString& name,
                                                      const KZString& descriptionName) override;

    KZ_CLASS(KZSteamLeaderboards, KZLeaderboards)
};
