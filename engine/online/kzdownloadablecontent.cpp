/*
 * Downloads user-made content one request at a time. A leaderboard query yields the handles of
 * mapper files, each mapper lists contexts, and every context that is allowed and not yet recorded
 * is fetched. The state is mOperationMode: Update starts the next step, a request sets Waiting,
 * and the message that answers it picks the step to follow. When the mappers run out, the record
 * is saved, the packs are mounted and UCCDownloadComplete is posted.
 */
#include "engine/online/kzdownloadablecontent.h"

#include "engine/assets/kzassetmanager.h"
#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzpost.h"
#include "engine/online/kzitems.h"
#include "engine/online/kzleaderboards.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/online/kzuserstorage.h"
#include "host/online/protocol.h"

#include <algorithm>
#include <cinttypes>
#include <filesystem>
#include <set>

namespace {

constexpr KZLogCategory cLog = KZLogCategory::Online;
constexpr u32 cMaxMappers = 100;
constexpr const char* cContextFileName = "context.context";

// A failed read leaves the map empty.
bool ReadMapper(const KZFileName& fileName, SteamDownloadableContentMap* map) {
    KZStream stream;
    KZSerializeContext context(fileName);
    const bool ok = stream.Open(fileName, false) && map->Serialize(&context, &stream, false);
    if (!ok)
        *map = {};
    return ok;
}

KZArray<KZFileName> FindArrivedFiles() {
    KZArray<KZFileName> files;
    KZFile::GetFileNames(&files, SteamDownloadableContent::cContentFolder,
                         SteamDownloadableContent::cArrivingExtension, true, true);
    return files;
}

// A context lies beside its files until all of them have arrived. So this also finishes what a game that was killed has
// begun.
void InstallArrivedFiles() {
    for (KZFileName file : FindArrivedFiles()) {
        if (KZFile::Exists(file.GetDirectory() + cContextFileName))
            continue;
        const std::string arrived = KZFile::GetNativeName(file);
        file.RemoveExtension();
        std::error_code ignored;
        // A file that cannot be renamed keeps its arriving extension, so a later call finds it
        // again.
        std::filesystem::rename(arrived, KZFile::GetNativeName(file), ignored);
    }
}

void WarnOfUnpackedMods() {
    KZArray<KZFileName> sources;
    KZFile::GetFileNames(&sources, SteamDownloadableContent::cContentFolder, "json", true, true);
    std::set<std::string> mods;
    // Going up twice turns "Foo/Beta/a.json" into "Foo", and the set then gives one warning per
    // mod however many sources it has.
    for (const KZFileName& source : sources) // They lie in folders such as "Beta", which lie in the mod's.
        mods.insert(std::filesystem::path(KZFile::GetNativeName(source)).parent_path().parent_path());
    for (const std::string& mod : mods)
        KZLogPrintf(
            cLog, KZLogLevel::Warning,
            "The game does not read the sources in %s, but only what \"kzassets pack\" makes of them.",
            mod.c_str());
}

} // namespace

void SteamDownloadableContent::RegisterMessages() {
    Subscribe(MessageType::UCCMapperFileDownloadSuccess);
    Subscribe(MessageType::UCCMapperFileDownloadFail);
    Subscribe(MessageType::UCCContextDownloadSuccess);
    Subscribe(MessageType::UCCContextDownloadFail);
}

void SteamDownloadableContent::HandleMessage(KZMessage* message) {
    using enum MessageType;
    if (const auto* values = KZRead<LeaderboardDataReady>(message)) {
        const auto& [name, requestId, status] = *values;
        OnLeaderboardData(name, requestId, status);
    } else if (message->mType == UCCMapperFileDownloadSuccess) {
        OnMapperDownloaded();
    } else if (const auto* context = KZRead<UCCContextDownloadSuccess>(message)) {
        const KZFileName name = std::get<KZString>(*context);
        // The order matters. InstallArrivedFiles skips a folder that still holds its context, so
        // the context is deleted first. Add looks for packs by their final extension, so it comes
        // after the renaming. It needs only the directory from the name, which is why the deleted
        // file does not trouble it.
        KZFile::Delete(name);
        InstallArrivedFiles();
        mFetched.Add(mCurrentContextHandle, name);
        KZLogPrintf(cLog, KZLogLevel::Info, "Context file downloaded: %d", mContextIndex);
        mOperationMode = OperationMode::DownloadContextFile;
    } else if (const auto* failure = KZRead<UCCMapperFileDownloadFail, UCCContextDownloadFail>(message)) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "Error: problem downloading %s",
                    std::get<KZString>(*failure).GetUtf8Ptr());
        for (const KZFileName& file : FindArrivedFiles()) // The disk may be full.
            KZFile::Delete(file);
        // The indexes moved on when the request was sent, so a failed download is passed over, not
        // repeated.
        mOperationMode = message->mType == UCCMapperFileDownloadFail ? OperationMode::DownloadMapperFile
                                                                     : OperationMode::DownloadContextFile;
    }
    if (!message->IsHandled())
        KZDownloadableContent::HandleMessage(message);
}

void SteamDownloadableContent::Update(f32 /*deltaTime*/) {
    switch (mOperationMode) {
        case OperationMode::Idle:
            // The request stays set until the leaderboards have loaded, so an early one is delayed
            // and not lost.
            if (mDownloadRequested && gpOnlineManager->GetLeaderboards()->IsLoaded())
                StartDownload();
            break;
        case OperationMode::Waiting:
            break;
        case OperationMode::DownloadMapperFile:
            DownloadNextMapper();
            break;
        case OperationMode::DownloadContextFile:
            // DownloadNextContext asks HasItem, which is of use only once the items are known.
            if (!gpOnlineManager->GetItems()->IsWaitingForItems())
                DownloadNextContext();
            break;
    }
}

void SteamDownloadableContent::StartDownload() {
    mDownloadRequested = false;
    // Packs left over from an earlier run get their final names before Contains checks whether
    // they exist.
    InstallArrivedFiles();
    mFetched.Load();
    mRequestId = gpOnlineManager->GetLeaderboards()->RequestEntries(
        KZString(host::online::cContentLeaderboard), "MissionTemplate", 0, cMaxMappers, GetHandle());
    // An id of 0 means that no answer will come. The list of mappers is then empty, so the next
    // Update goes straight to the finishing steps and still mounts the packs that are on the disk.
    mOperationMode = mRequestId ? OperationMode::Waiting : OperationMode::DownloadMapperFile;
}

void SteamDownloadableContent::OnLeaderboardData(const KZString& name, u32 requestId, u32 status) {
    const LeaderboardListener* listener = gpOnlineManager->GetLeaderboards()->FindLeaderboard(name);
    if (!listener)
        return;
    // An answer to another query changes nothing, and the mode stays Waiting for the expected one.
    if (requestId != mRequestId) {
        KZLogPrintf(cLog, KZLogLevel::Warning,
                    "UCC Leaderboard query for: (%s) returned with mismatched request id; expected id = %u, "
                    "returned id = %u",
                    name.GetUtf8Ptr(), mRequestId, requestId);
        return;
    }
    mRequestId = 0;
    // This is set before the status is checked, so a failed query also ends in the finishing steps
    // instead of waiting for good.
    mOperationMode = OperationMode::DownloadMapperFile;
    if (const auto result = static_cast<LeaderboardListenerStatus>(status);
        result != LeaderboardListenerStatus::Ready) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "UCC Leaderboard query for: (%s) %s", name.GetUtf8Ptr(),
                    KZDescribeLeaderboardFailure(result).GetUtf8Ptr());
        return;
    }
    KZLogPrintf(cLog, KZLogLevel::Info,
                "Received UCC leaderboard data for: %s (%" PRIu64
                "), total leaderboard entry count = %d; downloaded entry count = %d",
                name.GetUtf8Ptr(), listener->GetHandle(), listener->GetTotalEntryCount(),
                listener->GetNumEntries());
    for (u32 i = 0; i < listener->GetNumEntries(); ++i)
        mMapperHandles.push_back(listener->GetEntry(i)->mCustomDataHandle);
}

void SteamDownloadableContent::DownloadNextMapper() {
    KZLogPrintf(cLog, KZLogLevel::Verbose, "OperationMode: DownloadMapperFile");
    if (mMapperIndex < mMapperHandles.size()) {
        // The mode changes before the call, so a reply handled during it would not be overwritten.
        // The same holds in DownloadNextContext.
        mOperationMode = OperationMode::Waiting;
        gpOnlineManager->GetUserStorage()->RetrieveUGC(mMapperHandles[mMapperIndex++], 0, cMapperFileName,
                                                       nullptr, MessageType::UCCMapperFileDownloadSuccess,
                                                       MessageType::UCCMapperFileDownloadFail);
        return;
    }
    // Save must come before Reset, which empties mFetched. Reset comes before the post, so a
    // receiver of the message finds this object idle.
    mFetched.Save();
    gpAssetManager->MountPackFiles(cContentFolder, true);
    WarnOfUnpackedMods();
    Reset();
    KZPost<MessageType::UCCDownloadComplete>(GetHandle(), cSubscribers);
}

void SteamDownloadableContent::OnMapperDownloaded() {
    mCurrentMapper = {};
    // This mode stands if the file cannot be read, and the next Update moves on to the following
    // mapper.
    mOperationMode = OperationMode::DownloadMapperFile;
    if (ReadMapper(cMapperFileName, &mCurrentMapper)) {
        KZLogPrintf(cLog, KZLogLevel::Info, "Downloaded mapper file %d", mMapperIndex);
        mOperationMode = OperationMode::DownloadContextFile;
    }
    KZFile::Delete(cMapperFileName);
}

void SteamDownloadableContent::DownloadNextContext() {
    KZLogPrintf(cLog, KZLogLevel::Verbose, "OperationMode: DownloadContextFile");
    // The shorter list sets the limit: with 5 item ids and 3 handles, 3 contexts are visited.
    // Setting the index back to 0 prepares for the next mapper.
    if (mContextIndex >= std::min(mCurrentMapper.mItemIds.size(), mCurrentMapper.mContentHandles.size())) {
        mContextIndex = 0;
        mOperationMode = OperationMode::DownloadMapperFile;
        return;
    }
    const u32 itemId = mCurrentMapper.mItemIds[mContextIndex];
    mCurrentContextHandle = mCurrentMapper.mContentHandles[mContextIndex++];
    // An item id of 0 means that the content needs no item.
    const bool isAllowed = itemId == 0 || gpOnlineManager->GetItems()->HasItem(itemId);
    // The mode is unchanged here, so the next Update looks at the next context. Each Update deals
    // with one at most.
    if (!isAllowed || mFetched.Contains(mCurrentContextHandle))
        return;
    mOperationMode = OperationMode::Waiting;
    gpOnlineManager->GetUserStorage()->RetrieveUGC(mCurrentContextHandle, 0, cContextFileName, nullptr,
                                                   MessageType::UCCContextDownloadSuccess,
                                                   MessageType::UCCContextDownloadFail);
}

// This leaves mDownloadRequested alone, so a request made during a run starts another one
// afterwards.
void SteamDownloadableContent::Reset() {
    mOperationMode = OperationMode::Idle;
    mMapperHandles.clear();
    mMapperIndex = mContextIndex = 0;
    mCurrentMapper = {};
    mFetched = {};
}
