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

KZOnlineManager* gpOnlineManager = nullptr;

host::online::Client* KZGetOnlineClient() {
    return gpOnlineManager ? gpOnlineManager->GetClient() : nullptr;
}

KZOnlineManager::KZOnlineManager() {
    SetName("KZOnlineManager");
}

KZOnlineManager::~KZOnlineManager() = default;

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
    const auto report = [this](const std::string& problem) {
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Error, "%s", problem.c_str());
        mLastProblem = KZString(problem);
    };
    mClient = host::online::Client::Open(KZFile::GetNativeName(KZFile::GetDocumentsFolder()), report);
    if (!mClient)
        WarnThatProgressIsNotSaved();
}

void KZOnlineManager::WarnThatProgressIsNotSaved() {
    if (std::exchange(mHasWarned, true))
        return;
    const KZString text = KZString("Your progress cannot be saved.\n\n") + mLastProblem;
    host::window::ShowMessageBox("Warning", text.GetUtf8Ptr(), host::window::Buttons::Ok);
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
