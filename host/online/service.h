#pragma once

// Routes one user's requests between the local store and the server, on a thread of its own. Writes go to the
// local store first, and a persistent outbox takes them on to the server. Reads ask the server and fall back to
// the local store. Without a server no socket is ever opened.

#include "host/online/serverlink.h"
#include "host/online/store.h"

#include <atomic>
#include <mutex>
#include <thread>

namespace host::online {

class Service {
public:
    using Callback = std::function<void(Response response)>;

    // The service's thread takes over the database connection. An empty address means that there is no
    // server.
    Service(std::unique_ptr<Database> database, const std::filesystem::path& folder, const Identity* identity,
            const std::string& userName, std::string serverAddress, Reporter reporter);
    // Finishes the tasks that were posted. Reads that wait for the server are dropped.
    ~Service();

    // This is thread-safe. Tasks run in order on the service's thread.
    void Post(std::function<void()> task);
    // These are thread-safe too.
    u32 GetNumRefusedFiles() const { return mNumRefusedFiles; }
    bool IsSending() const { return mIsServerExpected && !mIsOutboxEmpty; }
    bool HasSentEverything() const { return mIsOutboxEmpty; }

    // Only tasks may call the remaining functions.

    void StartConnecting() { mMayConnect = true; }
    Database* GetDatabase() { return mDatabase.get(); }
    Response AskLocalStore(const Request& request) { return mStore.Answer(mUser, request); }
    // A response of Ok means that the change is on the disk.
    Response Write(const Request& request);
    void Read(Request request, Callback callback);
    // Call this when the user looks for others, who may be on the server. If it stays silent, the user is told.
    void ExpectServer();

private:
    using Clock = ServerLink::Clock;

    struct PendingRead {
        Request request;
        Callback callback; // null once it has been called
        Clock::time_point deadline;
        Clock::time_point nextAttempt;
        bool isSent = false;
    };

    void Run();
    void Wait();
    void SendEarlierScores();
    void SendScoresAgainAtNextStart();
    void SendOutbox();
    void UpdateReads();
    void ReportSilence(Clock::time_point now);
    void Finish(PendingRead* read, std::optional<Response> response);
    bool CheckServerKey(const PublicKey& key);

    std::unique_ptr<Database> mDatabase;
    Store mStore;
    UserId mUser;
    u32 mProfile;
    std::string mServerAddress;
    Reporter mReporter;

    std::optional<ServerLink> mLink;
    bool mMayConnect = false;
    std::atomic<u32> mNumRefusedFiles = 0;
    std::atomic<bool> mIsServerExpected = false; // connected, or still hoping for the first answer
    bool mHasReportedKey = false;
    bool mHasReportedSilence = false;
    std::atomic<bool> mIsOutboxEmpty = false; // known only once a server has been reached
    bool mIsSendingOutbox = false;
    Clock::time_point mNextOutboxAttempt;
    std::vector<std::shared_ptr<PendingRead>> mReads;
    std::optional<Clock::time_point> mSilenceDeadline; // while the user expects the server

    std::mutex mMutex; // guards the next two members
    std::vector<std::function<void()>> mTasks;
    bool mIsStopping = false;
    int mWakeUp; // an event descriptor
    std::thread mThread;
};

} // namespace host::online
