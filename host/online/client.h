#pragma once

// The online services of one running copy of the game. They need no network: everything is kept in "online.db"
// in the client's folder. If a file "server.txt" beside it names a server ("host" or "host:port"), scores and
// shared files also go there, as soon as it can be reached.
//     mCall = client->Read(ReadRanks{"Wins", 1, 10}, [this](const Response& page) { Show(page.entries); });
//
// One thread at a time may use a client. No call waits for the network. Callbacks run only inside RunCallbacks,
// never inside the call that started them.

#include "host/online/profile.h"

#include <atomic>
#include <chrono>
#include <mutex>

namespace host::online {

class Identity;
class Lobbies;
class Service;

// Keeps a callback alive. Destroying or replacing it cancels the callback, but not the request.
using Call = std::shared_ptr<void>;

class Client {
public:
    using Callback = std::function<void(const Response& response)>;

    // Returns null after reporting the reason. Later problems are reported by RunCallbacks and the destructor. This
    // can take long if another program holds the files, and may run on a thread of its own.
    static std::unique_ptr<Client> Open(const std::filesystem::path& folder, Reporter reporter,
                                        const KeepWaiting& keepWaiting = {});
    // Waits until every write is in the local store.
    ~Client();

    const User& GetUser() const { return mUser; }
    Profile& GetProfile() { return *mProfile; }

    Lobbies& GetLobbies() { return *mLobbies; }

    // The first call also starts the connection to the server.
    void RunCallbacks();

    // Sends a FindLeaderboard, ReadRanks, ReadUsers or ListItems request.
    [[nodiscard]] Call Read(Request request, Callback callback);
    // Sends an UploadScore or AttachFile request. The callback runs once the change is on the local disk. A response of
    // Failed means that it could not be written yet, and will be tried again.
    [[nodiscard]] Call Write(Request request, Callback callback);

    // A leaderboard is created with its first score, so this always succeeds.
    [[nodiscard]] Call FindOrCreateLeaderboard(const std::string& board, Callback callback);

    // Shares the profile's file as it is now. Later changes to the file do not change the shared copy.
    [[nodiscard]] Call Share(const std::string& fileName, Callback callback);
    // The response holds the whole file, checked against its handle.
    [[nodiscard]] Call Download(FileHandle file, Callback callback);
    // Returns false unless part of the file has arrived and its callback is still to come.
    bool GetDownloadProgress(FileHandle file, u32* downloaded, u32* size) const;
    // Shares two of the profile's files and publishes them. The preview's name may be empty.
    [[nodiscard]] Call Publish(const std::string& fileName, const std::string& previewName, PublishItem item,
                               Callback callback);

    // Counts the files that were shared since the start and that the server has refused.
    u32 GetNumRefusedFiles() const;
    // Whether some writes are still on their way to a server.
    bool IsSending() const;
    // Whether a server has answered every write. Returns false as long as no server has been reached.
    bool HasSentEverything() const;

    // Calls the callback whenever the item list has changed since the client last checked it.
    [[nodiscard]] Call WatchItemList(std::function<void()> callback);

private:
    using Clock = std::chrono::steady_clock;
    using Reply = std::function<void(Response response)>; // runs on the service's thread

    Client() = default;
    bool OpenStore(const std::filesystem::path& folder, const KeepWaiting& keepWaiting);
    // Returns whether this change is on the disk.
    bool WriteChange(Database* database, const Profile::Change& change);
    bool WriteChanges(Database* database);
    void ReportLater(const std::string& problem);
    void Report();
    // Posts the task, and routes its reply to the callback.
    Call Start(Callback callback, std::function<void(const Reply& reply)> task);
    void Deliver(std::function<void()> function);
    void ContinueDownload(Service* service, FileHandle handle, std::shared_ptr<SharedFile> file,
                          const Reply& reply);
    void CheckItemList();

    Reporter mReporter;
    std::unique_ptr<Identity> mIdentity;
    User mUser;
    std::unique_ptr<Database> mDatabase;
    std::optional<Profile> mProfile;
    std::unique_ptr<Lobbies> mLobbies;
    bool mHasRunCallbacks = false;
    // These are used by the service's thread.
    bool mHasReportedWaiting = false;
    std::vector<Profile::Change> mUnwrittenChanges;

    std::weak_ptr<std::function<void()>> mItemListWatcher;
    std::optional<std::string> mItemList;
    Clock::duration mItemListInterval{};
    Clock::time_point mNextItemListCheck;
    Call mItemListCall;

    std::atomic<Clock::time_point> mLatestEnd = Clock::time_point::max(); // of waiting for other programs
    mutable std::mutex mMutex;                                            // guards the next three members
    std::vector<std::string> mProblems;
    std::vector<std::function<void()>> mDeliveries;
    std::map<FileHandle, std::pair<u32, u32>> mDownloadProgress;

    std::unique_ptr<Service> mService; // declared last, because its thread uses the other members
};

} // namespace host::online
