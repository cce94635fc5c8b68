#pragma once

// With "-mode ToolMode -tool uccuploader", publishes user-created content. The user picks a folder of metadata files
// (uccmetadata.h). For each one whose packs are new or have changed, the mode uploads the packs and then their context,
// which lists them. Finally it uploads the mapper, which lists all contexts, also those that were published from other
// folders, and attaches it to the leaderboard "UCC", where every game finds it.
//
// The program ends once the user has read how the run went. Any failure ends the run, except that a metadata file which
// cannot be read is skipped.

#include "engine/core/kzapplicationmode.h"
#include "engine/fileio/kzfilename.h"

#include <atomic>

struct KZRemoteStorageContext;
struct SteamDownloadableContentMap;

class ToolMode : public KZApplicationMode {
public:
    void Activate() override;
    void Deactivate() override;
    void Update(f32 deltaTime) override;
    void MainThreadUpdate() override;
    void HandleMessage(KZMessage* message) override;

private:
    enum class State { Starting, Idle, NextItem, Transferring, FindingLeaderboard, Recording, Checking };

    // Without a display, it reads a line from the standard input.
    static KZString PickFolder();
    void StartUpload(const KZString& folder);
    void UploadNextItem();
    bool UploadFile(const KZFileName& name, KZRemoteStorageContext* context, MessageType success,
                    MessageType failure);
    void OnContextUploaded(const KZString& name, u64 handle);
    SteamDownloadableContentMap MakeMapper();
    void UploadMapper();
    void RecordMapper(u32 leaderboardStatus);
    void RequestOwnEntry(State next);
    void ReportResult();
    KZString DescribeRun() const;
    void StopUnpublished(const char* reason);
    void Stop(const KZString& text);
    void StopAtUnwritable(const KZFileName& file);
    void StopAtRefusal();

    State mState = State::Starting;
    std::atomic<bool> mShouldPickFolder = false;
    KZFileName mFolder;
    KZArray<KZFileName> mMetadataFiles;
    u32 mMetadataIndex = 0;
    KZArray<KZFileName> mUploadedItems; // their metadata files
    KZString mPublishedFiles;           // what the new mapper lists
    KZString mNewNames, mKeptNames, mRemovedNames;
    u64 mMapperHandle = 0;
    u32 mRequestId = 0;

    KZ_CLASS(ToolMode, KZApplicationMode)
};
