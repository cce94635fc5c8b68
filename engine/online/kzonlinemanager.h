#pragma once

// Owns the online client, the local user and the online features. In every frame it updates the user, then the
// features, and then runs the callbacks of their requests, so a request is never answered inside its call.
//
// A single player needs no network: the client keeps everything in "online.db" in the documents folder. Another
// program may hold that for a while, so the client opens on a thread of its own. The game counts as loaded
// only after that. If the store cannot be opened the game runs on without it, and the features do nothing.

#include "engine/core/kzmanager.h"
#include "engine/online/kzonlinefeature.h"
#include "engine/online/kzonlineuser.h"
#include "engine/utilities/kzcriticalsection.h"

#include <atomic>
#include <future>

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

    // Returns false while the store is being opened.
    bool IsReady() const { return mIsReady; }
    // Returns what the opening waits for, or an empty text.
    KZString GetReasonForWaiting() const;
    // The game does without the store if it is not open yet, because it is about to end.
    void StopOpening() { mMayWait = false; }

    // These three may be called by any thread.

    // Shows the text on the screen, in the game's message box, as soon as no loading screen covers it. A mission
    // played alone pauses for it. Each text is shown once in each run.
    void TellPlayer(const KZString& text);
    // Everything that TellPlayer was called with, also where there is no screen.
    KZArray<KZString> GetToldTexts() const;
    // The user interface calls this, and shows the text. Returns false if there is none.
    bool TakeTextToShow(KZString* text);

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void Update(f32 deltaTime) override;
    void Shutdown() override;

private:
    std::unique_ptr<host::online::Client> OpenClient();
    void OnClientOpened();
    template <class Feature>
    Feature* AddFeature();

    std::unique_ptr<host::online::Client> mClient;
    KZOnlineUser mUser;
    std::future<std::unique_ptr<host::online::Client>> mOpening;
    std::atomic<bool> mIsReady = false;
    std::atomic<bool> mMayWait = true;

    mutable KZCriticalSection mLock{"Texts for the player"}; // guards the next three members
    KZString mReasonForWaiting;
    KZArray<KZString> mToldTexts;
    size_t mNumShownTexts = 0;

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
