#pragma once

// Answers the requests that reach a server, on a thread of its own, so that lobbies never wait for the disk. It also
// encrypts these connections. Addresses take turns, so that nobody keeps the others waiting for long, and each has a
// limited share of the requests, the memory and the disk. One thread at a time may use it.

#include "host/online/debt.h"
#include "host/online/packets.h"
#include "host/online/session.h"
#include "host/online/storagelimits.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <thread>

namespace host::online {

class StoreThread {
public:
    using ConnectionId = u64;

    struct Reply {
        ConnectionId connection = 0;
        std::string packet;    // empty if the client has broken the protocol
        bool isAnswer = false; // to a request, whose sender is thus authenticated
    };

    StoreThread(const Identity* identity, std::unique_ptr<Database> database, std::filesystem::path folder,
                StoreRules storeRules, StorageLimits::Rules storageRules, f64 requestsPerSecond,
                Reporter reporter);
    // Requests that still wait are dropped. Their senders repeat them.
    ~StoreThread();

    // Returns false if too much from this address waits already. The connection cannot go on then.
    bool Receive(ConnectionId connection, u32 address, PacketPointer packet);
    // Call this once for each connection that has received something.
    void Close(ConnectionId connection, u32 address);
    std::vector<Reply> TakeReplies();
    // Returns a descriptor that becomes readable when there are replies.
    int GetWakeUp() const { return mWakeUp; }

private:
    struct Task {
        ConnectionId connection = 0;
        u32 address = 0;
        PacketPointer packet; // null when the connection has ended
    };
    struct Queue {
        std::deque<Task> tasks;
        size_t bytes = 0;
    };
    struct Client {
        explicit Client(const Identity* identity) : session(identity, Session::Role::Server) {}

        Session session;
        bool isBroken = false;
    };

    void Run();
    std::optional<Task> WaitForTask();
    Reply Handle(const Task& task, Client* client);
    std::string Answer(const Task& task, UserId user, const Request& request);
    void CheckItemList(UserId user);

    const Identity* mIdentity;
    f64 mRequestsPerSecond;
    Reporter mReporter;

    // Only the thread uses these.
    std::unique_ptr<Database> mDatabase;
    Store mStore;
    StorageLimits mLimits;
    std::map<ConnectionId, Client> mClients;
    std::map<u32, Debt> mDebts; // in requests, for each address
    u32 mLastAddress = 0;

    std::mutex mMutex;            // guards the next four members
    std::map<u32, Queue> mQueues; // for each address from which something waits
    size_t mBytes = 0;
    std::vector<Reply> mReplies;
    bool mIsStopping = false;
    std::condition_variable mHasTask;
    int mWakeUp; // an event descriptor
    std::thread mThread;
};

} // namespace host::online
