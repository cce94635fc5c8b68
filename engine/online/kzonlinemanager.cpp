#include "engine/online/kzonlinemanager.h"

#include "engine/core/kzobjectmanager.h"
#include "engine/fileio/kzfile.h"
#include "engine/online/kzachievements.h"
#include "engine/online/kzdownloadablecontent.h"
#include "engine/online/kzitems.h"
#include "engine/online/kzlobbies.h"
#include "engine/online/kzonlinestats.h"
#include "engine/online/kzsteamleaderboards.h"
#include "engine/online/kzsteamuserstorage.h"
#include "engine/utilities/debug/kzlog.h"
#include "host/online/client.h"
#include "host/window/messagebox.h"

#include <algorithm>

KZOnlineManager* gpOnlineManager = nullptr;

host::online::Client* KZGetOnlineClient() {
    return gpOnlineManager ? gpOnlineManager->GetClient() : nullptr;
}

KZOnlineManager::KZOnlineManager() {
    SetName("KZOnlineManager");
}

// The last saves end with the program, when the user interface is gone.
KZOnlineManager::~KZOnlineManager() {
    for (KZString text; TakeTextToShow(&text);)
        host::window::ShowMessageBox("Vorlune 2", text.GetUtf8Ptr(), host::window::Buttons::Ok);
}

template <class Feature>
Feature* KZOnlineManager::AddFeature() {
    Feature* feature = KZCreate<Feature>();
    mFeatures.push_back(feature);
    return feature;
}

u32 KZOnlineManager::Initialize(const KZManagerInitParams* params) {
    const u32 result = KZManager::Initialize(params);
    mItems = AddFeature<KZSteamItems>();
    mLeaderboards = AddFeature<KZSteamLeaderboards>();
    mMatchmaking = AddFeature<KZMatchmaking>();
    mStats = AddFeature<KZSteamStatsManager>();
    mAchievements = AddFeature<KZSteamAchievements>();
    mLobbies = AddFeature<KZSteamLobbies>();
    mUserStorage = AddFeature<KZSteamUserStorage>();
    mDownloadableContent = AddFeature<SteamDownloadableContent>();
    mOpening = std::async(std::launch::async, [this] { return OpenClient(); });
    StartLoad();
    return result;
}

// Runs on a thread of its own.
std::unique_ptr<host::online::Client> KZOnlineManager::OpenClient() {
    const auto report = [this](const std::string& problem) { TellPlayer(KZString(problem)); };
    const auto keepWaiting = [this](const std::string& reason, std::chrono::steady_clock::duration) {
        const KZScopedLock lock(mLock);
        mReasonForWaiting = KZString(reason);
        return mMayWait.load();
    };
    auto client =
        host::online::Client::Open(KZFile::GetNativeName(KZFile::GetDocumentsFolder()), report, keepWaiting);
    if (!client && mMayWait)
        TellPlayer("Your progress can be neither loaded nor saved until the game is started again.");
    return client;
}

void KZOnlineManager::OnClientOpened() {
    mClient = mOpening.get();
    mIsReady = true;
    if (!mClient)
        return;
    mUser.Initialize();
    for (KZOnlineFeature* feature : mFeatures)
        feature->OnStoreOpened(mClient.get());
}

KZString KZOnlineManager::GetReasonForWaiting() const {
    const KZScopedLock lock(mLock);
    return mIsReady ? KZString() : mReasonForWaiting;
}

void KZOnlineManager::TellPlayer(const KZString& text) {
    const KZScopedLock lock(mLock);
    if (std::ranges::count(mToldTexts, text))
        return;
    KZLogPrintf(KZLogCategory::Online, KZLogLevel::Warning, "%s", text.GetUtf8Ptr());
    mToldTexts.push_back(text);
}

KZArray<KZString> KZOnlineManager::GetToldTexts() const {
    const KZScopedLock lock(mLock);
    return mToldTexts;
}

bool KZOnlineManager::TakeTextToShow(KZString* text) {
    const KZScopedLock lock(mLock);
    if (mNumShownTexts == mToldTexts.size())
        return false;
    *text = mToldTexts[mNumShownTexts++];
    return true;
}

void KZOnlineManager::Update(f32 deltaTime) {
    if (!mIsReady) {
        if (mOpening.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
            OnClientOpened();
        return; // The user manager loads the profile before anything else uses the store.
    }
    mUser.Update(deltaTime);
    for (KZOnlineFeature* feature : mFeatures) {
        if (feature->mIsEnabled)
            feature->Update(deltaTime);
    }
    if (mClient)
        mClient->RunCallbacks();
}

void KZOnlineManager::Shutdown() {
    StopOpening();
    if (mOpening.valid())
        mOpening.get();
    for (KZString text; TakeTextToShow(&text);) {
        // These no longer matter, and the log has them.
    }
    KZManager::Shutdown();
    for (KZOnlineFeature* feature : mFeatures)
        feature->Shutdown();

    mAchievements = nullptr;
    mDownloadableContent = nullptr;
    mItems = nullptr;
    mLeaderboards = nullptr;
    mLobbies = nullptr;
    mMatchmaking = nullptr;
    mStats = nullptr;
    mUserStorage = nullptr;
    for (KZOnlineFeature* feature : std::exchange(mFeatures, {}))
        gpObjectManager->AddToDeleteList(feature);
    mClient.reset();
}
