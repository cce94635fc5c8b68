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
    OpenClient();
    mUser.Initialize();

    mItems = AddFeature<KZSteamItems>();
    mLeaderboards = AddFeature<KZSteamLeaderboards>();
    mLobbies = AddFeature<KZSteamLobbies>();
    mMatchmaking = AddFeature<KZMatchmaking>();
    mStats = AddFeature<KZSteamStatsManager>();
    mAchievements = AddFeature<KZSteamAchievements>();
    mUserStorage = AddFeature<KZSteamUserStorage>();
    mDownloadableContent = AddFeature<SteamDownloadableContent>();
    StartLoad();
    return result;
}

void KZOnlineManager::OpenClient() {
    const auto report = [this](const std::string& problem) { TellPlayer(KZString(problem)); };
    mClient = host::online::Client::Open(KZFile::GetNativeName(KZFile::GetDocumentsFolder()), report);
    if (!mClient)
        TellPlayer("Your progress can be neither loaded nor saved until the game is started again.");
}

void KZOnlineManager::TellPlayer(const KZString& text) {
    if (std::ranges::count(mToldTexts, text))
        return;
    KZLogPrintf(KZLogCategory::Online, KZLogLevel::Warning, "%s", text.GetUtf8Ptr());
    mToldTexts.push_back(text);
}

bool KZOnlineManager::TakeTextToShow(KZString* text) {
    if (mNumShownTexts == mToldTexts.size())
        return false;
    *text = mToldTexts[mNumShownTexts++];
    return true;
}

void KZOnlineManager::Update(f32 deltaTime) {
    mUser.Update(deltaTime);
    for (KZOnlineFeature* feature : mFeatures) {
        if (feature->mIsEnabled)
            feature->Update(deltaTime);
    }
    if (mClient)
        mClient->RunCallbacks();
}

void KZOnlineManager::Shutdown() {
    mNumShownTexts = mToldTexts.size(); // These no longer matter, and the log has them.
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
