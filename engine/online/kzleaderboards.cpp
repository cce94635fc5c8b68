#include "engine/online/kzleaderboards.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/assets/kzdataassets.h"
#include "engine/online/kzleaderboarddescription.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>
#include <cinttypes>

namespace {

constexpr u32 cMaxEntriesPerRequest = 100;

} // namespace

KZLeaderboards::~KZLeaderboards() = default;

void KZLeaderboards::Initialize() {
    AddRequiredAssetsByExtension(&mDescriptionAssets, "kzlbs");
    if (!IsLoaded())
        StartLoad();
}

void KZLeaderboards::OnLoadComplete() {
    CreateListenersForDescriptions();
}

void KZLeaderboards::Shutdown() {
    SendUploads();
    mUploads.clear();
    mRequestQueue.clear();
    mBusyListener = nullptr;
    mListeners.clear();
    for (const KZAsset* asset : std::exchange(mDescriptionAssets, {}))
        gpAssetManager->ReleaseAsset(asset->GetRadId());
}

// Descriptions and listeners.

void KZLeaderboards::GetAllDescriptions(KZArray<KZLeaderboardDescription*>* descriptions) {
    if (!KZ_ASSERT(IsLoaded(), "We haven't finished loading our leaderboard descriptions yet!") ||
        !KZ_ASSERT(descriptions, "You must pass in a valid pointer to a leaderboard description array!"))
        return;
    for (const KZAsset* asset : mDescriptionAssets) {
        const auto* data = dynamic_cast<const KZSerializedDataAsset*>(asset);
        const auto* list = data ? dynamic_cast<const KZLeaderboardDescriptions*>(data->GetObject()) : nullptr;
        if (!list)
            continue;
        for (KZLeaderboardDescription* description : list->mLeaderboards) {
            if (description)
                descriptions->push_back(description);
        }
    }
}

KZLeaderboardDescription* KZLeaderboards::FindDescription(const KZString& name) {
    KZArray<KZLeaderboardDescription*> descriptions;
    GetAllDescriptions(&descriptions);
    const auto found =
        std::ranges::find_if(descriptions, [&](auto* entry) { return entry->mNameId == name; });
    return found != descriptions.end() ? *found : nullptr;
}

void KZLeaderboards::CreateListenersForDescriptions() {
    KZArray<KZLeaderboardDescription*> descriptions;
    GetAllDescriptions(&descriptions);
    for (KZLeaderboardDescription* description : descriptions) {
        if (description->mRepresentsActualLeaderboard)
            CreateListener(description->mNameId, description->mNameId, description, true);
    }
}

std::unique_ptr<LeaderboardListener> KZLeaderboards::MakeListener(const KZString&, const KZString&) {
    return nullptr;
}

LeaderboardListener* KZLeaderboards::CreateListener(const KZString& name, const KZString& descriptionName,
                                                    KZLeaderboardDescription* description,
                                                    bool createIfMissing) {
    std::unique_ptr<LeaderboardListener> listener = MakeListener(name, descriptionName);
    if (!listener)
        return nullptr;
    listener->Initialize(name, description, createIfMissing);
    const KZString key = listener->GetName();
    return mListeners.try_emplace(key, std::move(listener)).first->second.get();
}

LeaderboardListener* KZLeaderboards::CreateLeaderboardListener(const KZString& name,
                                                               const KZString& descriptionName,
                                                               bool createIfMissing) {
    KZLeaderboardDescription* description = FindDescription(descriptionName);
    if (description || (description = FindDescription(name)))
        return CreateListener(name, descriptionName, description, createIfMissing);
    KZLogPrintf(
        KZLogCategory::Online, KZLogLevel::Error,
        "CreateLeaderboardListener() Unable to find Leaderboard description by description name (%s) or "
        "leaderboard name (%s)",
        descriptionName.GetUtf8Ptr(), name.GetUtf8Ptr());
    return nullptr;
}

LeaderboardListener* KZLeaderboards::FindLeaderboard(const KZString& name) const {
    if (const auto found = mListeners.find(name); found != mListeners.end())
        return found->second.get();
    KZLogPrintf(KZLogCategory::Online, KZLogLevel::Error,
                "KZLeaderboards::FindLeaderboard(): Leaderboard listener not found: (%s)", name.GetUtf8Ptr());
    return nullptr;
}

LeaderboardListener* KZLeaderboards::FindOrCreateListener(const KZString& name,
                                                          const KZString& descriptionName,
                                                          bool requestOwnEntry, RuntimeHandle requester) {
    const auto found = mListeners.find(name);
    LeaderboardListener* listener = found != mListeners.end()
                                        ? found->second.get()
                                        : CreateLeaderboardListener(name, descriptionName, true);
    if (requestOwnEntry)
        RequestOwnEntry(listener, requester);
    return listener;
}

// Downloads.

u32 KZLeaderboards::RequestOwnEntry(LeaderboardListener* listener, RuntimeHandle requester) {
    return QueueRequest(KZLeaderboardRequestKind::AroundUser, listener, requester, 0, 0);
}

u32 KZLeaderboards::RequestEntries(const KZString& name, const KZString& descriptionName, u32 start,
                                   u32 count, RuntimeHandle requester) {
    return QueueRequest(KZLeaderboardRequestKind::Global,
                        FindOrCreateListener(name, descriptionName, false, cNoHandle), requester, start,
                        start + std::min(count, cMaxEntriesPerRequest));
}

u32 KZLeaderboards::RequestEntriesAroundUser(const KZString& name, const KZString& descriptionName,
                                             u32 before, u32 after, RuntimeHandle requester) {
    if (u64{before} + after + 1 > cMaxEntriesPerRequest) {
        before = cMaxEntriesPerRequest / 2;
        after = before - 1;
    }
    return QueueRequest(KZLeaderboardRequestKind::AroundUser,
                        FindOrCreateListener(name, descriptionName, false, cNoHandle), requester, before,
                        after);
}

u32 KZLeaderboards::RequestUserEntries(const KZString& name, const KZString& descriptionName, u32 start,
                                       u32 count, RuntimeHandle requester) {
    LeaderboardListener* listener = FindOrCreateListener(name, descriptionName, false, cNoHandle);
    if (!listener)
        return 0;
    count = std::min(count, cMaxEntriesPerRequest - 1);
    const KZOnlineUser* user = gpOnlineManager->GetCurrentUser();
    listener->mUsers = {user->GetUserId()};
    for (size_t i = start; i < user->GetFriends().size() && i - start < count; ++i)
        listener->mUsers.push_back(user->GetFriends()[i].mUserId);
    return QueueRequest(KZLeaderboardRequestKind::Users, listener, requester, start, count);
}

u32 KZLeaderboards::QueueRequest(KZLeaderboardRequestKind kind, LeaderboardListener* listener,
                                 RuntimeHandle requester, u32 rangeStart, u32 rangeEnd) {
    if (!listener || !IsAvailable())
        return 0;
    if (mNextRequestId == 0xFFFFFFFF)
        mNextRequestId = 1;
    mRequestQueue.push_back({kind, listener, requester, static_cast<i32>(rangeStart),
                             static_cast<i32>(rangeEnd), mNextRequestId});
    return mNextRequestId++;
}

void KZLeaderboards::Update(f32 /*deltaTime*/) {
    SendUploads();
    StartNextRequest();
}

void KZLeaderboards::StartNextRequest() {
    if (mBusyListener && mBusyListener->mCurrentRequest.mKind == KZLeaderboardRequestKind::None)
        mBusyListener = nullptr;
    if (mBusyListener || mRequestQueue.empty())
        return;

    const KZLeaderboardRequest request = mRequestQueue.front();
    LeaderboardListener* listener = request.mListener;
    const LeaderboardListenerStatus status = listener->GetStatus();
    if (status == LeaderboardListenerStatus::Failed || status == LeaderboardListenerStatus::NotFound) {
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose, "Unable to process leaderboard request.");
        mRequestQueue.pop_front();
        listener->mCurrentRequest = request;
        listener->Notify(true);
    } else if (!listener->HasHandle() || status != LeaderboardListenerStatus::Ready) {
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose,
                    "Waiting for valid Leaderboard ID to process request: (%s)",
                    listener->GetName().GetUtf8Ptr());
    } else {
        mRequestQueue.pop_front();
        mBusyListener = listener;
        listener->mEntries.clear();
        listener->mTotalEntryCount = 0;
        listener->StartRequest(request);
    }
}

// Uploads.

bool KZLeaderboards::QueueUpload(const KZString& name, u64 tag, const KZLeaderboardUploadData& data) {
    LeaderboardListener* listener = IsAvailable() ? FindLeaderboard(name) : nullptr;
    if (!listener || tag == 0)
        return false;
    mUploads.push_back({listener, data});
    return true;
}

void KZLeaderboards::SendUploads() {
    if (!std::exchange(mUploadsPending, false))
        return;
    for (const Upload& upload : std::exchange(mUploads, {})) {
        // A listener that is still looking for its leaderboard would refuse the score.
        if (upload.mListener->GetStatus() == LeaderboardListenerStatus::Finding) {
            mUploads.push_back(upload);
            mUploadsPending = true;
            continue;
        }
        upload.mListener->UploadScore(upload.mData);
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose,
                    "Uploaded data to Leaderboard: (%s), Score value = %d",
                    upload.mListener->GetName().GetUtf8Ptr(), static_cast<i32>(upload.mData.mScore));
        if (const u64 handle = upload.mData.mCustomDataHandle)
            KZLogPrintf(KZLogCategory::Online, KZLogLevel::Verbose,
                        "  Upload included custom data handle: (%" PRIu64 ") (0x%" PRIx64 ")", handle,
                        handle);
    }
}
