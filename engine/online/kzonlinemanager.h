#pragma once

// Owns the online client, the local user and the online features. In every frame it updates the user, then the
// features, and then runs the callbacks of their requests, so a request is never answered inside its call.
//
// A single player needs no network: the client keeps everything in "online.db" in the documents folder. If that
// cannot be opened the game runs on without it, and the features do nothing.

#include "engine/core/kzmanager.h"
#include "engine/online/kzonlinefeature.h"
#include "engine/online/kzonlineuser.h"

class KZAchievements;
class KZDownloadableContent;
class KZItems;
class KZLeaderboards;
class KZOnlineLobbies;
class KZOnlineStats;
class KZUserStorage;

class KZOnlineManager : public KZManager {
public:
    KZOnlineManager();
    ~KZOnlineManager() override;

    const KZOnlineUser* GetCurrentUser() const { return &mUser; }
    host::online::Client* GetClient() const { return mClient.get(); }

    // These are null before Initialize and after Shutdown.
    KZAchievements* GetAchievements() const { return mAchievements; }
    KZDownloadableContent* GetDownloadableContent() const { return mDownloadableContent; }
    KZItems* GetItems() const { return mItems; }
    KZLeaderboards* GetLeaderboards() const { return mLeaderboards; }
    KZOnlineLobbies* GetLobbies() const { return mLobbies; }
    KZMatchmaking* GetMatchmaking() const { return mMatchmaking; }
    KZOnlineStats* GetStats() const { return mStats; }
    KZUserStorage* GetUserStorage() const { return mUserStorage; }

    // Shows the store's latest problem in a message box, once in each run.
    void WarnThatProgressIsNotSaved();

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void Update(f32 deltaTime) override;
    void Shutdown() override;

private:
    void OpenClient();
    template <class Feature>
    Feature* AddFeature();

    std::unique_ptr<host::online::Client> mClient;
    KZOnlineUser mUser;
    KZString mLastProblem;
    bool mHasWarned = false;

    KZAchievements* mAchievements = nullptr;
    KZDownloadableContent* mDownloadableContent = nullptr;
    KZItems* mItems = nullptr;
    KZLeaderboards* mLeaderboards = nullptr;
    KZOnlineLobbies* mLobbies = nullptr;
    KZMatchmaking* mMatchmaking = nullptr;
    KZOnlineStats* mStats = nullptr;
    KZUserStorage* mUserStorage = nullptr;
    KZArray<KZOnlineFeature*> mFeatures; // owned; in update order

    KZ_CLASS(KZOnlineManager, KZManager)
};

extern KZOnlineManager* gpOnlineManager;
