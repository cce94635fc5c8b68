#include "game/core/progress/userprofile.h"

#include "engine/core/kzstatsmanager.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kzplayers.h"
#include "engine/online/kzitems.h"
#include "engine/online/kzleaderboards.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/online/kzonlinestats.h"
#include "engine/online/kzuserstorage.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "game/core/progress/gameleaderboards.h"
#include "game/core/world/gamesession.h"

#include <cinttypes>
#include <ctime>

namespace {

constexpr KZLogCategory cLog = KZLogCategory::User;
constexpr u32 cFileVersion = 2;
constexpr u32 cBodyVersion = 4;

bool Store(const KZString& name, const KZStream& stream, bool share) {
    return gpOnlineManager->GetUserStorage()->StoreFileRemote(
        name, &stream, nullptr, share, MessageType::CloudUploadSuccess, MessageType::CloudUploadFail);
}

// The game registers the save options of named statistics only when it needs them. Those that came from the
// profile must go back into it even if it is saved before that.
void KeepInProfile(const KZStatsManager& loaded) {
    const KZStatsManager::NamedStats* stats = loaded.GetNamedStats(1);
    if (!stats)
        return;
    for (const auto& [name, value] : *stats) {
        if (!(gpStatsManager->GetNamedStatSaveOptions(name) & cStatSaveOption_Profile))
            gpStatsManager->SetNamedStatSaveOptions(name, cStatSaveOption_Profile);
    }
}

} // namespace

bool UserProfile::SerializeProfile(u64 /*userId*/, bool isSaving, bool isShared) {
    if (!gpOnlineManager || !gpOnlineManager->GetUserStorage()) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Failed serializing profile: User storage is null.");
        return false;
    }
    return isSaving ? Save(isShared) : Load();
}

bool UserProfile::Save(bool isShared) {
    KZStream stream;
    stream.OpenGrowingBuffer();
    KZSerializeContext context(cFileName);
    const auto write = [&](auto value) { return KZSerialize(&context, &stream, true, &value); };
    const bool isWritten = gpGameMenus && KZSerializeContext::SerializeVersion(&context, &stream, true) &&
                           write(cFileVersion) && write(static_cast<u64>(std::time(nullptr))) &&
                           write(cBodyVersion) &&
                           gpStatsManager->SerializeStats(&context, &stream, true, cStatSaveOption_Profile) &&
                           gpGameMenus->SerializeProfileData(&context, &stream, true) &&
                           gpOnlineManager->GetItems()->Serialize(&context, &stream, true) &&
                           KZUserProfile::Serialize(&context, &stream, true) && context.PostSerialize(true);
    if (!isWritten) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "User profile serialize failed.");
        return false;
    }
    KZLogPrintf(cLog, KZLogLevel::Info, "User profile serialize successful.  Size = %" PRIu64,
                stream.GetSize());
    return Store(cFileName, stream, isShared);
}

// GameplayMode requests the online statistics once a profile has loaded. Without one they count even more.
bool UserProfile::Load() {
    KZUserStorage* storage = gpOnlineManager->GetUserStorage();
    const bool isNew = !storage->RemoteFileExists(cFileName);
    if (isNew)
        KZLogPrintf(cLog, KZLogLevel::Info, "There is no user profile yet, so a new one is started.");
    if (isNew || !LoadFile()) {
        gpOnlineManager->GetStats()->RequestStats();
        return isNew;
    }
    KZPost<MessageType::UserProfileLoaded>(GetHandle(), cSubscribers);
    return true;
}

bool UserProfile::LoadFile() {
    KZStream stream;
    KZSerializeContext context(cFileName);
    if (!gpOnlineManager->GetUserStorage()->RetrieveFileRemote(cFileName, &stream)) {
        KZLogPrintf(cLog, KZLogLevel::Error, "Failed reading user profile: %s", cFileName);
    } else if (!Read(&context, &stream)) {
        KZLogPrintf(cLog, KZLogLevel::Warning, "User profile serialize failed.");
    } else {
        KZLogPrintf(cLog, KZLogLevel::Info, "User profile serialize successful.  Size = %" PRIu64,
                    stream.GetSize());
        return true;
    }
    gpOnlineManager->GetUserStorage()->KeepUnreadableFile(cFileName, "Your profile");
    return false;
}

bool UserProfile::Read(KZSerializeContext* context, KZStream* stream) {
    u32 version = 0;
    u64 timeOfWriting = 0;
    return KZSerializeContext::SerializeVersion(context, stream, false) &&
           KZSerialize(context, stream, false, &version) &&
           (version == 1 || (version == 2 && KZSerialize(context, stream, false, &timeOfWriting))) &&
           ReadBody(context, stream);
}

// Statistics and items are first read into scratch objects, and applied once everything has been read. The menus
// have no scratch copy, so their choices are put back if anything fails.
bool UserProfile::ReadBody(KZSerializeContext* context, KZStream* stream) {
    u32 version = 0;
    if (!KZSerialize(context, stream, false, &version) || version < 1 || version > cBodyVersion)
        return false;
    const bool hasStats = version != 2, hasChoices = version >= 2, hasItems = version >= 4;

    KZStream oldChoices;
    oldChoices.OpenGrowingBuffer();
    KZSerializeContext plainContext;
    if (hasChoices && (!gpGameMenus || !gpGameMenus->SerializeProfileData(&plainContext, &oldChoices, true)))
        return false;

    KZStatsManager stats;
    KZArray<u32> items;
    const u64 statsPosition = stream->GetPosition();
    bool ok = (!hasStats || stats.SerializeStats(context, stream, false, cStatSaveOption_Profile)) &&
              (!hasChoices || gpGameMenus->SerializeProfileData(context, stream, false));
    const u64 itemsPosition = stream->GetPosition();
    ok = ok && (!hasItems || KZItems::SerializeItemIds(context, stream, false, &items)) &&
         KZUserProfile::Serialize(context, stream, false) && stream->GetBytesLeft() == 0;
    if (!ok) {
        KZStream restore;
        restore.AttachBuffer(oldChoices.GetBuffer(), oldChoices.GetSize());
        if (hasChoices)
            gpGameMenus->SerializeProfileData(&plainContext, &restore, false);
        return false;
    }

    if (version == 1) {
        gpStatsManager->ClearStats(); // In that version the statistics had other meanings.
    } else if (hasStats && !gpCommandLineArgs->IsSpecified(KZOption::ResetStats)) {
        stream->SetPosition(statsPosition);
        gpStatsManager->SerializeStats(context, stream, false, cStatSaveOption_Profile);
        KeepInProfile(stats);
    }
    if (hasItems) {
        stream->SetPosition(itemsPosition);
        gpOnlineManager->GetItems()->Serialize(context, stream, false);
    }
    return true;
}

void UserProfile::CreateLeaderboardListener() {
    if (KZLeaderboards* leaderboards = gpOnlineManager ? gpOnlineManager->GetLeaderboards() : nullptr)
        leaderboards->FindOrCreateListener(cLeaderboardName, GameLeaderboards::cTemplateName, false,
                                           GetHandle());
}

void UserProfile::RegisterMessages() {
    KZUserProfile::RegisterMessages();
    Subscribe(MessageType::CloudUploadSuccess);
    Subscribe(MessageType::CustomLeaderboardData);
}

void UserProfile::HandleMessage(KZMessage* message) {
    if (const auto* values = KZRead<MessageType::CloudUploadSuccess>(message)) {
        const auto& [name, handle] = *values;
        KZLogPrintf(cLog, KZLogLevel::Info, "Cloud file stored: ( \"%s\" ) handle = %" PRIu64 " 0x%" PRIX64,
                    name.GetUtf8Ptr(), handle, handle);
        if (name == cFileName)
            OnFileShared(handle);
    } else if (const u64* handle = KZRead<MessageType::CustomLeaderboardData>(message)) {
        KZLogPrintf(cLog, KZLogLevel::Verbose,
                    "  Received leaderboard customDataHandle = %" PRIu64 ", 0x%" PRIx64, *handle, *handle);
        if (*handle == mCustomDataHandle)
            KZLogPrintf(cLog, KZLogLevel::Verbose,
                        "Received custom leaderboard data for user profile leaderboard: %s",
                        cLeaderboardName);
    }
    if (!message->IsHandled())
        KZUserProfile::HandleMessage(message);
}

void UserProfile::OnFileShared(u64 handle) {
    mCustomDataHandle = handle;
    CreateLeaderboardListener(); // The menus share the profile before the first mission has loaded.
    KZLeaderboards* leaderboards = gpOnlineManager->GetLeaderboards();
    leaderboards->QueueUpload(cLeaderboardName, GetLocalPlayerId(),
                              {.mMethod = KZLeaderboardUploadMethod::Force, .mCustomDataHandle = handle});
    leaderboards->MarkRequestsPending();
}
