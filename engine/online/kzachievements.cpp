/*
 * Builds an achievement from each valid description asset, evaluates their tasks and keeps them in
 * step with the online profile. OnLoadComplete creates the achievements and sets
 * mDescriptionsProcessed, which the profile update waits for. Going out, Evaluate posts
 * AchievementAccomplished, and KZSteamAchievements handles that message by setting the achievement
 * in the profile. Coming in, the stats messages set mUpdatePending, and Update then copies the
 * profile's state into the achievements.
 */
#include "engine/online/kzachievements.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/messages/kzpost.h"
#include "engine/online/kzachievementdescription.h"
#include "host/online/client.h"

#include <algorithm>

namespace {

constexpr const char* cExtension = "achievement";

// Logs the reason and returns null if the asset holds no valid description.
const KZAchievementDescription* GetDescription(const KZAsset* asset) {
    const auto* data = dynamic_cast<const KZSerializedDataAsset*>(asset);
    const KZSerializable* object = data ? data->GetObject() : nullptr;
    const auto* description = dynamic_cast<const KZAchievementDescription*>(object);
    if (description && description->IsValid())
        return description;
    // The text names the first step that failed: the asset gave no object, the object is of
    // another class, or IsValid turned the description down.
    KZLogPrintf(KZLogCategory::Achievement, KZLogLevel::Warning,
                !object        ? "Failed to serialize asset \"%s\""
                : !description ? "Failed serialize asset as a Achievement description \"%s\""
                               : "Achievement description (%s) is invalid.",
                asset->GetFileName().GetUtf8Ptr());
    return nullptr;
}

} // namespace

bool KZAchievementDescription::IsValid() const {
    if (mAchievementID.IsEmpty()) {
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Error,
                    "KZAchievementDescription::IsValid(): Achievement has an empty achievementID");
        return false;
    }
    // An empty task list passes here, and it also passes in KZAchievement::Evaluate, so an
    // achievement without tasks is met at its first evaluation. A null task makes the description
    // invalid.
    return std::ranges::all_of(mTaskDescriptions, [](const auto& task) { return task && task->IsValid(); });
}

bool KZAchievement::Evaluate() {
    // An achievement stays achieved even if its tasks stop being met, and returning here keeps the
    // message from being posted again.
    if (mIsAchieved || !mDescription)
        return mIsAchieved;
    mIsAchieved = std::ranges::all_of(mDescription->mTaskDescriptions,
                                      [](const auto& task) { return task && task->Evaluate(); });
    if (mIsAchieved)
        OnAchieved();
    return mIsAchieved;
}

void KZAchievement::OnAchieved() const {
    KZLogPrintf(
        KZLogCategory::Online, KZLogLevel::Verbose,
        "KZAchievement::OnAchieved(): Achievement accomplished (%s); sending out AchievementAccomplished "
        "message.",
        mDescription->mAchievementID.GetUtf8Ptr());
    KZPost<MessageType::AchievementAccomplished>(cNoHandle, cSubscribers, mDescription->mAchievementID);
}

KZAchievements::~KZAchievements() {
    Clear();
}

void KZAchievements::Initialize() {
    AddRequiredAssetsByExtension(&mDescriptionAssets, cExtension);
    if (!IsLoaded())
        StartLoad();
}

void KZAchievements::OnLoadComplete() {
    for (const KZAsset* asset : mDescriptionAssets) {
        const KZAchievementDescription* description = GetDescription(asset);
        if (!description)
            continue;
        const char* id = description->mAchievementID.GetUtf8Ptr();
        // A duplicate is only reported. It is still added below, so two achievements can share an
        // id, and a third with that id logs the warning twice.
        for (const KZAchievement* other : mAchievements) {
            if (KZStrCmp(other->mDescription->mAchievementID.GetUtf8Ptr(), id, true) == 0)
                KZLogPrintf(KZLogCategory::Achievement, KZLogLevel::Warning,
                            "Duplicate Achievement type, \"%s\", found when processing *.%s assets.", id,
                            cExtension);
        }
        mAchievements.push_back(KZCreate<KZAchievement>());
        mAchievements.back()->mDescription = description;
    }
    mDescriptionsProcessed = true;
}

void KZAchievements::Evaluate() {
    KZLogPrintf(KZLogCategory::Achievement, KZLogLevel::Verbose,
                "KZAchievements::Evaluate(): Evaluating all achievements.");
    for (KZAchievement* achievement : mAchievements)
        achievement->Evaluate();
}

void KZAchievements::Clear() {
    // The exchange empties each list as its entries are let go, so a second call, such as the one
    // from the destructor, releases nothing twice.
    for (const KZAsset* asset : std::exchange(mDescriptionAssets, {}))
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    for (KZAchievement* achievement : std::exchange(mAchievements, {}))
        gpObjectManager->AddToDeleteList(achievement);
    // Until descriptions are processed again, UpdateAchievementsFromStats has to hold back.
    mDescriptionsProcessed = false;
}

void KZSteamAchievements::RegisterMessages() {
    Subscribe(MessageType::OnlineStatsReceived);
    Subscribe(MessageType::StatsResetOccurred);
    Subscribe(MessageType::AchievementAccomplished);
}

void KZSteamAchievements::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::OnlineStatsReceived ||
        message->mType == MessageType::StatsResetOccurred)
        mUpdatePending = true;

    const KZString* id = KZRead<MessageType::AchievementAccomplished>(message);
    host::online::Client* client = KZGetOnlineClient();
    if (id && client) {
        client->GetProfile().SetAchievement(id->GetUtf8Ptr());
        KZLogPrintf(
            KZLogCategory::Online, KZLogLevel::Verbose,
            "KZSteamAchievements::OnAchievementStored(): Achievement set (%s); update progress = %d set "
            "out of %d.",
            id->GetUtf8Ptr(), 1, 1);
    }

    // The base class also gets the messages dealt with above, unless they are marked as handled.
    if (!message->IsHandled())
        KZAchievements::HandleMessage(message);
}

void KZSteamAchievements::Update(f32 /*deltaTime*/) {
    if (mUpdatePending)
        UpdateAchievementsFromStats();
}

void KZSteamAchievements::UpdateAchievementsFromStats() {
    host::online::Client* client = KZGetOnlineClient();
    // Returning here leaves mUpdatePending set, so each Update tries again until the client and
    // the descriptions are both there. The flag starts out true, so the first copy needs no
    // message.
    if (!client || !mDescriptionsProcessed)
        return;
    int index = 0;
    for (KZAchievement* achievement : GetAchievements()) {
        const KZString& id = achievement->mDescription->mAchievementID;
        // The profile wins in both directions. After a reset of the stats this can turn true back
        // into false, and the next Evaluate may then announce the achievement again. Assigning the
        // flag directly posts no message for achievements earned earlier.
        achievement->mIsAchieved = client->GetProfile().HasAchievement(id);
        KZLogPrintf(
            KZLogCategory::Online, KZLogLevel::Verbose,
            "KZSteamAchievements::UpdateAchievementsFromStats(): Achievement %3d (%30s) achieved status = %s",
            index++, id.GetUtf8Ptr(), achievement->mIsAchieved ? "       true" : "false");
    }
    mUpdatePending = false;
}
