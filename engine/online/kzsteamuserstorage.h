#pragma once

// The implementation of user storage that uses the online client. Sharing, downloading and publishing are
// transfers. Each is tried up to five times, five seconds apart, and all transfers for one context or file
// name end with a single message.
//
// The name of a downloaded file comes from its owner, so it is only written inside that owner's remote folder.
// Only the download of user-made content may also write to the folder that the game mounts.

#include "engine/online/kzuserstorage.h"

#include <functional>
#include <span>

class KZSteamUserStorage : public KZUserStorage {
public:
    KZSteamUserStorage();
    ~KZSteamUserStorage() override;

    bool IsRemoteStorageEnabled() const override;
    void SetRemoteStorageEnabled(bool enable) override;

    bool StoreFileRemote(const KZString& name, const KZStream* data, KZRemoteStorageContext* context,
                         bool share, MessageType success, MessageType failure) override;
    bool RetrieveFileRemote(const KZString& name, KZStream* stream) override;
    void DeleteFileRemote(const KZFileName& name) override;
    void ChangeTogether(const std::function<void()>& makeChanges) override;
    bool RemoteFileExists(const KZString& name) const override;
    void KeepUnreadableFile(const KZString& name, const KZString& subject) override;

    void RetrieveRemoteFiles(KZRemoteStorageContext* context, bool unused, MessageType success,
                             MessageType failure) override;
    void RetrieveUGC(u64 handle, u32 priority, const KZString& name, KZRemoteStorageContext* context,
                     MessageType success, MessageType failure) override;
    bool GetDownloadProgress(KZString* name, i32* bytesDownloaded, i32* bytesExpected) const override;
    bool IsCloudSyncInProgress() const override;

    // Publishes two stored files. The visibility is 0 for everybody, 1 for friends and 2 for nobody. The
    // success message carries the item's id.
    void PublishWorkshopItem(const KZFileName& file, const KZFileName& preview, const KZString& title,
                             const KZString& description, std::span<const char* const> tags, u32 visibility,
                             u32 fileKind, MessageType success, MessageType failure);

    void Update(f32 deltaTime) override;
    void Shutdown() override;

private:
    using Response = host::online::Response;
    struct Transfer;

    Transfer* AddTransfer(const KZString& name, KZRemoteStorageContext* context, MessageType success,
                          MessageType failure);
    void Start(Transfer* transfer, std::function<KZOnlineCall()> request);
    bool FinishOneGroup();
    void OnStoreResult(Transfer* transfer, const Response& response, i32 size);
    void OnDownloadResult(Transfer* transfer, const Response& response);
    bool RetrieveFileFromLocalCache(const KZString& name, i32 expectedSize) const;

    KZArray<std::unique_ptr<Transfer>> mTransfers;

    KZ_CLASS(KZSteamUserStorage, KZUserStorage)
};
