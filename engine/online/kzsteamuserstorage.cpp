/*
 * Stores the player's files in the online profile, and shares, downloads and publishes files as
 * transfers. A public method adds a transfer to mTransfers and starts its request; the callback
 * marks it Done or Failed, or Waiting for another try. Update restarts waiting transfers and then
 * lets FinishOneGroup remove finished groups and post their messages, so no result is reported
 * unless Update keeps running. Callbacks hold plain pointers to transfers, which works because the
 * list owns them through unique_ptr and their addresses do not change as it grows.
 */
#include "engine/online/kzsteamuserstorage.h"

#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzstream.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kzremotestoragecontext.h"
#include "engine/online/kzdownloadablecontent.h"
#include "engine/online/kzonlinemanager.h"
#include "host/online/client.h"

#include <algorithm>
#include <cinttypes>

namespace online = host::online;

namespace {

constexpr KZLogCategory cLog = KZLogCategory::Online;
// The limit counts failures, the first try included: failures one to four lead to a wait and the
// fifth is final. A transfer that keeps failing therefore spends at least 4 * 5 = 20 seconds
// waiting.
constexpr u32 cMaxAttempts = 5;
constexpr f32 cRetryDelay = 5.0f;

// Accepts a name only if building the remote path for this owner gives back the very same name,
// meaning it already lies where that owner's files belong. An owner of 0 is refused.
bool IsInRemoteFolder(const KZFileName& name, u64 owner) {
    return owner != 0 && name.IsSafeRelative() &&
           KZUserStorage::GetRemoteFilePath(name, owner, false) == name;
}

// The type of the success message identifies who requested the download.
bool MayWriteDownload(const KZFileName& name, u64 owner, MessageType success) {
    // The mapper download may write one fixed file and nothing else, whoever owns it. This returns
    // early, so the folder rules below do not widen it.
    if (success == MessageType::UCCMapperFileDownloadSuccess)
        return name == SteamDownloadableContent::cMapperFileName;
    return IsInRemoteFolder(name, owner) ||
           (success == MessageType::UCCContextDownloadSuccess && name.IsSafeRelative() &&
            name.StartsWith(SteamDownloadableContent::cContentFolder, true));
}

// Creates the folder first, unless the name has none. Closing counts as part of the write, so true
// means that opening, writing and closing all succeeded.
bool WriteAsset(const KZFileName& name, std::string_view bytes) {
    KZLogPrintf(cLog, KZLogLevel::Verbose, "Writing asset to disk - %s", name.GetUtf8Ptr());
    if (const KZFileName folder = name.GetDirectory(); !folder.IsEmpty())
        KZFile::CreateDirectories(folder);
    KZStream file;
    return file.Open(name, true) && file.Write(bytes.data(), bytes.size()) && file.Close();
}

// The message type comes from the caller, so its data is checked before the name and handle are
// set. If the type does not fit, the message is still posted, without these values, so that a
// waiting subscriber is not left without an answer.
void PostResult(MessageType type, const KZString& name, u64 handle) {
    KZMessageDataBase* data = gpMessageManager->CreateMessageData(type);
    auto* values = dynamic_cast<KZMessageData<KZString, u64>*>(data);
    if (KZ_ASSERT(values, "%s cannot carry the result of a transfer.",
                  KZMessageManager::GetMessageTypeName(type)))
        values->SetValues(name, handle);
    gpMessageManager->PostMessageData(cNoHandle, cSubscribers, type, data);
}

} // namespace

// One request and what is needed to repeat and report it. It goes from Outstanding to Done or
// Failed, or to Waiting and back to Outstanding. Transfers with the same mGroup are reported
// together.
struct KZSteamUserStorage::Transfer {
    enum class State { Outstanding, Waiting, Done, Failed };

    KZString mGroup; // the name of the context's file, or else the transfer's first name
    KZString mName;
    KZSafePtr<KZRemoteStorageContext> mContext;
    MessageType mSuccessMessage, mFailureMessage;
    u64 mHandle = 0;
    bool mIsContext = false; // its assets' transfers post the success message

    State mState = State::Failed; // a transfer counts as failed until it is started
    // Kept after the first try, so that Update can make the same request again.
    std::function<KZOnlineCall()> mRequest;
    KZOnlineCall mCall;
    u32 mFailureCount = 0;
    f32 mRetryTimer = 0.0f;

    // Called by the callbacks when a request fails. The timer is also set after the last failure,
    // where it has no effect because Update looks at Waiting transfers alone.
    void ScheduleRetry() {
        mState = ++mFailureCount < cMaxAttempts ? State::Waiting : State::Failed;
        mRetryTimer = cRetryDelay;
    }
};

KZSteamUserStorage::KZSteamUserStorage() = default;
KZSteamUserStorage::~KZSteamUserStorage() = default;

// Drops all transfers without posting their messages, before the base class shuts down.
void KZSteamUserStorage::Shutdown() {
    mTransfers.clear();
    KZUserStorage::Shutdown();
}

// The player's own files.

bool KZSteamUserStorage::IsRemoteStorageEnabled() const {
    online::Client* client = KZGetOnlineClient();
    return client && client->GetProfile().IsFileUploadEnabled();
}

void KZSteamUserStorage::SetRemoteStorageEnabled(bool enable) {
    KZLogPrintf(cLog, KZLogLevel::Info, "SetRemoteStorageEnabled %s", enable ? "enable" : "disable");
    // Without a client there is no profile to hold the setting, so the call has no effect.
    if (online::Client* client = KZGetOnlineClient())
        client->GetProfile().SetFileUploadEnabled(enable);
}

bool KZSteamUserStorage::StoreFileRemote(const KZString& name, const KZStream* data,
                                         KZRemoteStorageContext* context, bool share, MessageType success,
                                         MessageType failure) {
    // Writes the file to the profile and, if share is set, also shares it. True only means that
    // there was a client; the outcome of the sharing arrives later as a message. Without share,
    // neither message is posted.
    KZLogPrintf(cLog, KZLogLevel::Info, "Storing file in the cloud - name: %s", name.GetUtf8Ptr());
    // Added before the client is tested. If there is none, the transfer stays Failed and the next
    // Update posts the failure message, in addition to the false returned here.
    Transfer* transfer = share ? AddTransfer(name, context, success, failure) : nullptr;
    online::Client* client = KZGetOnlineClient();
    if (!client) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Remote file write failed: %s", name.GetUtf8Ptr());
        return false;
    }
    client->GetProfile().WriteFile(name, {reinterpret_cast<const char*>(data->GetBuffer()), data->GetSize()});
    // Taken now because the callback runs later, when data may no longer exist. The request also
    // copies the name, and it repeats just the sharing, not the write above.
    const auto size = static_cast<i32>(data->GetSize());
    if (transfer)
        Start(transfer, [=, this] {
            return client->Share(name.GetUtf8Ptr(), [=, this](const Response& response) {
                OnStoreResult(transfer, response, size);
            });
        });
    return true;
}

void KZSteamUserStorage::OnStoreResult(Transfer* transfer, const Response& response, i32 size) {
    if (!response.IsOk()) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "Error while sharing - code: %d - retrying",
                    static_cast<int>(response.status));
        return transfer->ScheduleRetry();
    }
    KZLogPrintf(cLog, KZLogLevel::Verbose, "OnStoreResult success: %s", transfer->mName.GetUtf8Ptr());
    // The context learns the new handle and size before the transfer becomes Done, so it is
    // complete by the time the success message goes out.
    if (transfer->mContext)
        AddAsset(transfer->mContext, transfer->mName, response.handle, size);
    transfer->mHandle = response.handle;
    transfer->mState = Transfer::State::Done;
}

// Reads a file from the profile into the stream. An empty file counts as a failure, like a missing
// one. On success the stream is rewound, so that the caller reads from the first byte.
bool KZSteamUserStorage::RetrieveFileRemote(const KZString& name, KZStream* stream) {
    online::Client* client = KZGetOnlineClient();
    if (!stream)
        KZLogPrintf(cLog, KZLogLevel::Warning,
                    "Invalid stream passed to KZSteamUserStorage::RetrieveFileRemote.");
    if (!client || !stream)
        return false;
    KZLogPrintf(cLog, KZLogLevel::Info, "Retrieving cloud synced file from local cache: %s",
                name.GetUtf8Ptr());
    const std::optional<std::string> bytes = client->GetProfile().ReadFile(name);
    if (!bytes || bytes->empty()) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "RetrieveFileRemote (%s) failed %s!", name.GetUtf8Ptr(),
                    bytes ? "because file size is zero" : "at FileExists");
        return false;
    }
    return stream->AllocateBuffer(bytes->size()) && stream->Write(bytes->data(), bytes->size()) &&
           stream->SetPosition(0);
}

void KZSteamUserStorage::DeleteFileRemote(const KZFileName& name) {
    online::Client* client = KZGetOnlineClient();
    if (!client)
        return;
    // Asked before the deletion, so the logged result is 1 if the file was there and 0 if not.
    KZLogPrintf(cLog, KZLogLevel::Info, "DeleteFileRemote (%s) result %d", name.GetUtf8Ptr(),
                client->GetProfile().GetFileSize(name).has_value());
    client->GetProfile().DeleteFile(name);
}

void KZSteamUserStorage::ChangeTogether(const std::function<void()>& makeChanges) {
    online::Client* client = KZGetOnlineClient();
    // The changes have to happen with or without a client; without one they are made directly.
    client ? client->GetProfile().ChangeTogether(makeChanges) : makeChanges();
}

bool KZSteamUserStorage::RemoteFileExists(const KZString& name) const {
    online::Client* client = KZGetOnlineClient();
    // A file of zero bytes counts as absent, which agrees with RetrieveFileRemote refusing to
    // return one.
    return client && client->GetProfile().GetFileSize(name).value_or(0) > 0;
}

void KZSteamUserStorage::KeepUnreadableFile(const KZString& name, const KZString& subject) {
    online::Client* client = KZGetOnlineClient();
    if (!client || !RemoteFileExists(name))
        return;
    // Done before the message is built, because the text quotes the name under which the file is
    // kept.
    const std::string keptName = client->GetProfile().KeepFile(name.GetUtf8Ptr());
    const std::string database = KZFile::GetNativeName(KZFile::GetDocumentsFolder() + "\\online.db");
    gpOnlineManager->TellPlayer(
        KZFormat("%s cannot be read. It is damaged, or comes from another version of the "
                 "game or of a mod. Nothing is lost: it is kept in %s as \"%s\".",
                 subject.GetUtf8Ptr(), database.c_str(), keptName.c_str()));
}

// Downloads.

void KZSteamUserStorage::RetrieveRemoteFiles(KZRemoteStorageContext* context, bool /*unused*/,
                                             MessageType success, MessageType failure) {
    // Fetches all assets a context lists, as one group named after the context's file. Without a
    // context there is no group, so no message follows.
    if (!KZ_ASSERT(context, "You must provide a context to load remote files"))
        return;
    KZLogPrintf(cLog, KZLogLevel::Info, "Retrieving remote files - context: %s",
                context->mFileName.GetUtf8Ptr());
    // A context without assets gets a transfer that is already Done. Otherwise the group would
    // have no member and its success message would not be posted.
    if (context->mAssets.empty())
        AddTransfer(context->mFileName, context, success, failure)->mState = Transfer::State::Done;

    const online::Client* client = KZGetOnlineClient();
    // The player's own assets may still be in the profile, which saves a download. If the copy is
    // missing, has the wrong size or cannot be written, the asset is downloaded like anyone
    // else's.
    const bool isOwn = client && context->mUserID == client->GetUser().id;
    for (const KZRemoteStorageAsset& asset : context->mAssets) {
        KZLogPrintf(cLog, KZLogLevel::Verbose, "Requesting file - name: %s, handle: %" PRIu64,
                    asset.mAssetName.GetUtf8Ptr(), asset.mRemoteAssetHandle);
        if (isOwn && RetrieveFileFromLocalCache(asset.mAssetName, asset.mAssetSize))
            AddTransfer(asset.mAssetName, context, success, failure)->mState = Transfer::State::Done;
        else
            RetrieveUGC(asset.mRemoteAssetHandle, 0, asset.mAssetName, context, success, failure);
    }
}

// Copies an asset from the profile to disk if its size is the expected one. The client is not
// tested here; the caller does so through isOwn. The comparison respects signs, so a negative
// expected size matches no file.
bool KZSteamUserStorage::RetrieveFileFromLocalCache(const KZString& name, i32 expectedSize) const {
    KZLogPrintf(cLog, KZLogLevel::Info, "Retrieving cloud synced file from local cache: %s",
                name.GetUtf8Ptr());
    online::Client* client = KZGetOnlineClient();
    const std::optional<std::string> bytes = client->GetProfile().ReadFile(name);
    if (!bytes)
        KZLogPrintf(cLog, KZLogLevel::Warning, "RetrieveFileFromLocalCache (%s) failed at FileExists!",
                    name.GetUtf8Ptr());
    else if (std::cmp_not_equal(bytes->size(), expectedSize))
        KZLogPrintf(
            cLog, KZLogLevel::Warning,
            "RetrieveFileFromLocalCache (%s) failed at GetFileSize! ExpectedSize: %d, ReportedSize: %zu",
            name.GetUtf8Ptr(), expectedSize, bytes->size());
    else
        return IsInRemoteFolder(name, client->GetUser().id) && WriteAsset(name, *bytes);
    return false;
}

void KZSteamUserStorage::RetrieveUGC(u64 handle, u32 /*priority*/, const KZString& name,
                                     KZRemoteStorageContext* context, MessageType success,
                                     MessageType failure) {
    KZLogPrintf(cLog, KZLogLevel::Info, "Retrieving cloud stored UGC - handle: %" PRIu64, handle);
    // The transfer starts out as Failed, so returning early for a zero handle makes the next
    // Update post the failure message.
    Transfer* transfer = AddTransfer(name, context, success, failure);
    transfer->mHandle = handle;
    if (handle == 0) // It names no file, so trying again would only make the caller wait.
        return;
    // The client is fetched again for each try. Start tests it for null just before running this.
    Start(transfer, [=, this] {
        return KZGetOnlineClient()->Download(
            handle, [=, this](const Response& response) { OnDownloadResult(transfer, response); });
    });
}

// Handles a finished download. A failed request is tried again, but once the bytes have arrived
// any further problem is final.
void KZSteamUserStorage::OnDownloadResult(Transfer* transfer, const Response& response) {
    if (!response.IsOk()) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "Retrieve file error - code: %d - retrying",
                    static_cast<int>(response.status));
        return transfer->ScheduleRetry();
    }
    const online::SharedFile& file = response.file;
    KZLogPrintf(cLog, KZLogLevel::Info,
                "Retrieve file success, writing to local disk: %" PRIu64 ", name: %s, download size: %zu",
                transfer->mHandle, transfer->mName.GetUtf8Ptr(), file.bytes.size());

    // Set in advance so that each early return below ends the transfer without another try. The
    // last line changes it to Done.
    transfer->mState = Transfer::State::Failed;
    const KZFileName name = file.name.c_str();
    if (!MayWriteDownload(name, file.owner, transfer->mSuccessMessage)) {
        KZLogPrintf(cLog, KZLogLevel::Error, "The shared file %s is refused because of its name.",
                    name.GetUtf8Ptr());
        return;
    }
    // The owner's name for the file replaces the requested one in reports. The group keeps its old
    // name, so the transfer still belongs with the others.
    transfer->mName = name;
    KZFileName target = name;
    // Content that belongs to a context is written with an extra extension, while mName stays
    // without it. The context file itself has no mContext at this point and keeps its plain name,
    // under which it is loaded below.
    if (transfer->mContext && transfer->mSuccessMessage == MessageType::UCCContextDownloadSuccess)
        target = name + "." + SteamDownloadableContent::cArrivingExtension;
    if (!WriteAsset(target, file.bytes)) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Fatal error during WriteAssetFromStream: %s",
                    name.GetUtf8Ptr());
        return;
    }

    // A context fetched by its handle is only the first stage: it is loaded from the disk, and its
    // assets are then requested as further transfers with the same two message types.
    if (!transfer->mContext && name.GetExtension() == "context") {
        KZLogPrintf(
            cLog, KZLogLevel::Info,
            "Successfully downloaded context from UGC handle. Initiating asset download. - handle: %" PRIu64
            ", file: %s",
            transfer->mHandle, name.GetUtf8Ptr());
        KZRemoteStorageContext* context = SerializeRemoteStorageContext(name, file.owner, false, false);
        if (!context) {
            KZLogPrintf(cLog, KZLogLevel::Error, "Fatal error during SerializeRemoteStorageContext: %s",
                        name.GetUtf8Ptr());
            return;
        }
        // Has to be set before RetrieveRemoteFiles, which compares it with the player's id.
        // Setting mIsContext keeps this transfer from posting a success of its own while assets
        // are still on their way.
        context->mUserID = file.owner;
        transfer->mIsContext = true;
        RetrieveRemoteFiles(context, false, transfer->mSuccessMessage, transfer->mFailureMessage);
    }
    transfer->mState = Transfer::State::Done;
}

// Reports the first transfer for which the client knows a progress. When it returns false, the
// three outputs are left unchanged.
bool KZSteamUserStorage::GetDownloadProgress(KZString* name, i32* bytesDownloaded, i32* bytesExpected) const {
    const online::Client* client = KZGetOnlineClient();
    for (const auto& transfer : mTransfers) {
        u32 downloaded = 0, size = 0;
        if (client && client->GetDownloadProgress(transfer->mHandle, &downloaded, &size)) {
            *name = transfer->mName;
            *bytesDownloaded = static_cast<i32>(downloaded);
            *bytesExpected = static_cast<i32>(size);
            return true;
        }
    }
    return false;
}

// Publishing.

void KZSteamUserStorage::PublishWorkshopItem(const KZFileName& file, const KZFileName& preview,
                                             const KZString& title, const KZString& description,
                                             std::span<const char* const> tags, u32 visibility, u32 fileKind,
                                             MessageType success, MessageType failure) {
    KZLogPrintf(cLog, KZLogLevel::Verbose, "Preparing to publish workshop item: %s", file.GetUtf8Ptr());
    // A visibility above 2 is sent as 0, so 7 becomes 0, and any file kind other than 0 sets the
    // file type to true.
    const online::PublishItem item{.title = title.GetUtf8Ptr(),
                                   .description = description.GetUtf8Ptr(),
                                   .tags = {tags.begin(), tags.end()},
                                   .visibility = static_cast<u8>(visibility <= 2 ? visibility : 0),
                                   .fileType = fileKind != 0};
    // There is no context, so the file's name is the group. On success the handle is replaced by
    // the item's id, which the message then carries.
    Transfer* transfer = AddTransfer(file, nullptr, success, failure);
    const auto onResult = [transfer](const Response& response) {
        if (!response.IsOk())
            return transfer->ScheduleRetry();
        KZLogPrintf(cLog, KZLogLevel::Info, "Workshop publish success: %" PRIu64, response.handle);
        transfer->mHandle = response.handle;
        transfer->mState = Transfer::State::Done;
    };
    Start(transfer, [=] {
        return KZGetOnlineClient()->Publish(file.GetUtf8Ptr(), preview.GetUtf8Ptr(), item, onResult);
    });
}

// The transfer list.

KZSteamUserStorage::Transfer* KZSteamUserStorage::AddTransfer(const KZString& name,
                                                              KZRemoteStorageContext* context,
                                                              MessageType success, MessageType failure) {
    // The new transfer counts as Failed until the caller starts it or sets it to Done, which has
    // to happen before the next Update.
    Transfer* transfer = mTransfers.emplace_back(std::make_unique<Transfer>()).get();
    transfer->mGroup = context ? context->mFileName : name;
    transfer->mName = name;
    transfer->mContext = context;
    transfer->mSuccessMessage = success;
    transfer->mFailureMessage = failure;
    return transfer;
}

// Without a client the transfer stays failed, so that its caller does not wait for ever.
void KZSteamUserStorage::Start(Transfer* transfer, std::function<KZOnlineCall()> request) {
    if (!KZGetOnlineClient())
        return;
    // The request is taken by value because Update passes the transfer's own mRequest. The state
    // is set before the request runs, so a result that came at once would not be overwritten.
    transfer->mRequest = std::move(request);
    transfer->mState = Transfer::State::Outstanding;
    transfer->mCall = transfer->mRequest();
}

// Includes transfers that are finished but not yet reported, so it stays true until Update has
// removed them.
bool KZSteamUserStorage::IsCloudSyncInProgress() const {
    return !mTransfers.empty();
}

void KZSteamUserStorage::Update(f32 deltaTime) {
    for (const auto& transfer : mTransfers) {
        // The timer runs down for waiting transfers alone and must fall below zero: from 5.0 with
        // steps of 2.5 it reaches 2.5, 0.0 and -2.5, so the third update starts the request.
        if (transfer->mState == Transfer::State::Waiting && (transfer->mRetryTimer -= deltaTime) < 0.0f)
            Start(transfer.get(), transfer->mRequest);
    }
    // A message's handler may add transfers, which must not keep this update going.
    for (size_t count = mTransfers.size(); count > 0 && FinishOneGroup(); --count) {
    }
}

// Removes the first group that has failed or is complete, and posts its message.
bool KZSteamUserStorage::FinishOneGroup() {
    using enum Transfer::State;
    // Collects the groups that still have a transfer which is not Done. With two assets Done and
    // one Outstanding, the group is in this set and has to wait.
    KZHashSet<KZString> unfinished;
    for (const auto& transfer : mTransfers) {
        if (transfer->mState != Done)
            unfinished.insert(transfer->mGroup);
    }
    // A failed transfer is picked even if others of its group are still running, so one failure
    // ends the whole group at once.
    const auto found = std::ranges::find_if(mTransfers, [&](const auto& transfer) {
        return transfer->mState == Failed || !unfinished.contains(transfer->mGroup);
    });
    if (found == mTransfers.end())
        return false;

    // Copied, because the transfer it comes from is moved or erased below.
    const KZString group = (*found)->mGroup;
    const bool hasFailed = (*found)->mState == Failed;
    std::unique_ptr<Transfer> reported = hasFailed ? std::move(*found) : nullptr;
    // Leaves the last suitable transfer of a completed group in reported. After a failure one slot
    // in the list is already empty, so hasFailed has to be tested before the pointer is used.
    for (auto& transfer : mTransfers) {
        if (!hasFailed && transfer->mGroup == group && !transfer->mIsContext)
            reported = std::move(transfer);
    }
    // Removes the rest of the group together with the emptied slots. This happens before posting,
    // so a handler that adds transfers or asks for the progress no longer meets this group.
    std::erase_if(mTransfers, [&](const auto& transfer) { return !transfer || transfer->mGroup == group; });

    // A failure names the file that failed, while the success of a context names the context's
    // file. A group made up of just a context transfer posts nothing, since its assets report
    // instead.
    if (hasFailed)
        PostResult(reported->mFailureMessage, reported->mName, reported->mHandle);
    else if (reported)
        PostResult(reported->mSuccessMessage, reported->mContext ? group : reported->mName,
                   reported->mHandle);
    return true;
}
