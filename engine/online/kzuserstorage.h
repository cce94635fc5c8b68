#pragma once

// The player's stored files, such as the profile and saved games, and the files that players share. A stored
// file's name is a key and not a path. Downloaded files are written below the working folder.
//
// A remote storage context lists shared files that belong together. Each user's contexts and their files lie in
// the folder "remote\<user id>".
//
// The functions that take two message types post one of them to the subscribers in a later update, with a
// file name and a handle.

#include "engine/fileio/kzfilename.h"
#include "engine/online/kzonlinefeature.h"

struct KZRemoteStorageContext;

class KZUserStorage : public KZOnlineFeature {
public:
    ~KZUserStorage() override;

    virtual bool IsRemoteStorageDisabledForAccount() const { return false; }
    // Returns true if shared files are sent to the server.
    virtual bool IsRemoteStorageEnabled() const { return false; }
    virtual void SetRemoteStorageEnabled(bool /*enable*/) {}

    // Stores the stream's whole buffer (GetSize). The file can be read at once, and another thread takes it to the
    // disk. If that fails, the old file stays there and the player is told. Returns false if there is no store.
    // Messages are only posted for a file that is shared. The context may be null.
    virtual bool StoreFileRemote(const KZString& /*name*/, const KZStream* /*data*/,
                                 KZRemoteStorageContext* /*context*/, bool /*share*/, MessageType /*success*/,
                                 MessageType /*failure*/) {
        return false;
    }
    // Reads the file into an unused stream, with the position at the start.
    virtual bool RetrieveFileRemote(const KZString& /*name*/, KZStream* /*stream*/) { return false; }
    virtual void DeleteFileRemote(const KZFileName& /*name*/) {}
    // Runs the function. Its changes to stored files, statistics and achievements reach the disk all at once.
    virtual void ChangeTogether(const std::function<void()>& makeChanges) { makeChanges(); }
    // An empty file counts as none.
    virtual bool RemoteFileExists(const KZString& /*name*/) const { return false; }
    // Call this when the contents of a file make no sense. From then on, replacing or deleting it keeps the old
    // file under another name. The player is told so, in a sentence that begins with the subject, such as "Your
    // saved game".
    virtual void KeepUnreadableFile(const KZString& /*name*/, const KZString& /*subject*/) {}

    // Downloads every file of the context, and posts one message for all of them.
    virtual void RetrieveRemoteFiles(KZRemoteStorageContext* /*context*/, bool /*unused*/,
                                     MessageType /*success*/, MessageType /*failure*/) {}
    // Downloads a shared file. If it is a context, its files follow before the message is posted.
    virtual void RetrieveUGC(u64 /*handle*/, u32 /*priority*/, const KZString& /*name*/,
                             KZRemoteStorageContext* /*context*/, MessageType /*success*/,
                             MessageType /*failure*/) {}
    virtual bool GetDownloadProgress(KZString* /*name*/, i32* /*bytesDownloaded*/,
                                     i32* /*bytesExpected*/) const {
        return false;
    }
    virtual bool IsCloudSyncInProgress() const { return false; }

    // The user id 0 stands for the current user.
    static KZFileName GetRemoteFilePath(const KZString& name, u64 userId, bool createFolders);
    static KZString StripRemotePrefix(const KZString& path);

    // Takes ownership of a context made by KZCreate, reads or writes its file, and returns it. If its name is
    // already registered, the existing context takes its contents and is returned instead. Returns null if
    // the file cannot be read or written, or if its name leaves the working folder. Without `plainPath`, a
    // file that is written must also be in its owner's remote folder.
    KZRemoteStorageContext* RegisterContext(KZRemoteStorageContext* context, bool write, bool plainPath);
    // Finds or creates the context of the file, and reads or writes it. Returns null if that fails.
    KZRemoteStorageContext* SerializeRemoteStorageContext(const KZFileName& name, u64 userId, bool write,
                                                          bool plainPath);
    // Adds the asset to the context, or updates its handle and size, and writes the context's file. A name
    // outside the remote folders is moved into the current user's.
    void AddAsset(KZRemoteStorageContext* context, const KZFileName& asset, u64 handle = 0,
                  i32 size = 0) const;
    KZRemoteStorageContext* FindContextWithAsset(const KZString& name) const;
    void ClearContexts();

    void Update(f32) override {}
    void Shutdown() override { ClearContexts(); }

private:
    KZMap<KZString, KZSafePtr<KZRemoteStorageContext>> mContexts; // owned

    KZ_CLASS(KZUserStorage, KZOnlineFeature)
};

// This is for another platform and is never created here.
class KZiCloudUserStorage : public KZUserStorage {
    KZ_CLASS(KZiCloudUserStorage, KZUserStorage)
};
