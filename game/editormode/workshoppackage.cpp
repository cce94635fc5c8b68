/*
 * Carries one upload from the tool's title and description to the published item. Upload hands the
 * files to the online storage, whose results come back later through HandleMessage. OnStored waits
 * until neither file is pending, then publishes and lets Finish reset the object. The result of
 * publishing arrives after that reset, so it is reported from the message alone.
 */
#include "game/editormode/workshoppackage.h"

#include "engine/fileio/kzstream.h"
#include "engine/messages/kzpost.h"
#include "engine/online/kzonlinemanager.h"
#include "engine/online/kzsteamuserstorage.h"
#include "game/editormode/editorrecords.h"

bool WorkshopPackage::File::Store(const KZFileName& path, const char* kind) {
    KZStream stream;
    if (!stream.OpenAndReadAll(path)) {
        KZLogPrintf(KZLogCategory::FileIO, KZLogLevel::Error,
                    "Error: Workshop %s file could not be opened into a stream.", kind);
        return false;
    }
    // Both members are set before the request, because its reply is matched by this name and
    // counts only while the file is pending.
    mName = path.GetFileName();
    mIsPending = true;
    // A message reports whether this worked.
    gpOnlineManager->GetUserStorage()->StoreFileRemote(
        mName, &stream, nullptr, true, MessageType::CloudUploadSuccess, MessageType::CloudUploadFail);
    return true;
}

bool WorkshopPackage::File::HasName(const KZString& name) const {
    // A file that was never stored has an empty name and must not match anything.
    return !mName.IsEmpty() && KZStrCmp(mName.GetUtf8Ptr(), name.GetUtf8Ptr(), true) == 0;
}

void WorkshopPackage::SetTitle(const KZString& title) {
    mTitle = title;
    mIsTitleSet = true;
    RequestUploadPathsIfReady();
}

void WorkshopPackage::SetDescription(const KZString& description) {
    mDescription = description;
    mIsDescriptionSet = true;
    RequestUploadPathsIfReady();
}

void WorkshopPackage::RequestUploadPathsIfReady() {
    if (!mIsTitleSet || !mIsDescriptionSet)
        return;
    SendEditorReply("steam requestuploadpaths");
    // The next request for paths needs a new title and a new description.
    mIsTitleSet = mIsDescriptionSet = false;
}

void WorkshopPackage::Upload(const KZFileName& packagePath, const KZFileName& imagePath) {
    // Drops the files of an earlier upload, so that a package without an image does not pick up
    // the old one.
    mPackage = mImage = {};
    // Only the Steam storage can publish. Testing the type here, before anything is stored, is
    // what allows the unchecked cast in OnStored.
    if (!dynamic_cast<KZSteamUserStorage*>(gpOnlineManager->GetUserStorage()) ||
        !mPackage.Store(packagePath, "package"))
        return Finish(false);
    // An image that cannot be read keeps an empty name and is not pending, so the package goes on
    // without it.
    if (!imagePath.IsEmpty())
        mImage.Store(imagePath, "image");
}

void WorkshopPackage::OnStored(const KZString& name) {
    // If both files share a name, the first reply counts for the package and the second for the
    // image.
    File& file = mPackage.mIsPending && mPackage.HasName(name) ? mPackage : mImage;
    // The exchange clears the flag and also turns away a repeated reply, which finds it cleared
    // already.
    if (!file.HasName(name) || !std::exchange(file.mIsPending, false) || mPackage.mIsPending ||
        mImage.mIsPending)
        return;
    KZArray<const char*> tags;
    if (mTagSingleplayer)
        tags.push_back("Singleplayer");
    if (mTagMultiplayer)
        tags.push_back("Multiplayer");
    constexpr u32 cPublic = 0, cFileKind = 1;
    if (!tags.empty())
        static_cast<KZSteamUserStorage*>(gpOnlineManager->GetUserStorage())
            ->PublishWorkshopItem(mPackage.mName, mImage.mName, mTitle, mDescription, tags, cPublic,
                                  cFileKind, MessageType::WorkshopPublishSuccess,
                                  MessageType::WorkshopPublishFail);
    Finish(true);
}

// The reset covers the title, the tags and the flags too, so nothing carries over to the next
// package.
void WorkshopPackage::Finish(bool success) {
    *this = {};
    SendEditorReply(KZFormat("steam uploadresult %d", success));
}

void WorkshopPackage::HandleMessage(const KZMessage* message) {
    using enum MessageType;
    const auto* result =
        KZRead<CloudUploadSuccess, CloudUploadFail, WorkshopPublishSuccess, WorkshopPublishFail>(message);
    if (!result)
        return;
    const KZString& name = std::get<0>(*result);
    if (message->mType == CloudUploadSuccess) {
        OnStored(name);
    } else if (message->mType != CloudUploadFail) {
        SendEditorReply(KZFormat("steam publishresult %d", message->mType == WorkshopPublishSuccess));
    } else if (mPackage.HasName(name) || mImage.HasName(name)) {
        // The name belongs to the message's result and not to a File, so the log call can still
        // use it after the reset.
        Finish(false);
        KZLogPrintf(KZLogCategory::Online, KZLogLevel::Warning, "%s failed to upload to Steam cloud storage!",
                    name.GetUtf8Ptr());
    }
}
