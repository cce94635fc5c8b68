/*
 * Moves packets from the caller's thread to a worker and brings encrypted replies back. Receive
 * and Close put tasks into a queue for each address, and Run takes them one by one, decrypts them
 * with the connection's session, has them answered and stores the replies. An event descriptor
 * then tells the caller to fetch them with TakeReplies. The mutex covers only the queues, the
 * replies and the stop flag, and is not held while a request is answered.
 */
#include "host/online/storethread.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <utility>

namespace host::online {

namespace {

constexpr f64 cBytesPerRequest = 32 << 10; // Larger requests and answers count as several.
constexpr size_t cMaxTasksPerAddress = 4096;
// One address can fill a sixteenth of the memory for all waiting packets.
constexpr size_t cMaxBytesPerAddress = 2 * cMaxPacketSize;
constexpr size_t cMaxBytes = 32 * cMaxPacketSize;
constexpr size_t cMaxDebts = 4096;
constexpr auto cLongestWait = std::chrono::seconds(1);

} // namespace

// Members are initialized in the order of their declaration. The database therefore comes before
// the store and the limits that point to it, and the thread comes last, when all that it uses
// exists.
StoreThread::StoreThread(const Identity* identity, std::unique_ptr<Database> database,
                         std::filesystem::path folder, StoreRules storeRules,
                         StorageLimits::Rules storageRules, f64 requestsPerSecond, Reporter reporter)
    : mIdentity(identity),
      mRequestsPerSecond(requestsPerSecond),
      mReporter(std::move(reporter)),
      mDatabase(std::move(database)),
      mStore(mDatabase.get(), folder, std::move(storeRules)),
      mLimits(mDatabase.get(), &mStore, folder, storageRules),
      mWakeUp(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      mThread(&StoreThread::Run, this) {}

StoreThread::~StoreThread() {
    {
        // The flag is set under the lock so that the thread cannot miss it between its check and
        // its sleep. The lock must be released before the join, as the thread needs it to wake up.
        const std::lock_guard lock(mMutex);
        mIsStopping = true;
    }
    mHasTask.notify_one();
    mThread.join();
    close(mWakeUp);
}

bool StoreThread::Receive(ConnectionId connection, u32 address, PacketPointer packet) {
    const std::lock_guard lock(mMutex);
    const size_t size = packet->dataLength;
    // This looks the address up without adding it, because WaitForTask expects at least one task
    // in each queue of the map.
    if (const auto found = mQueues.find(address);
        mBytes + size > cMaxBytes ||
        (found != mQueues.end() && (found->second.tasks.size() >= cMaxTasksPerAddress ||
                                    found->second.bytes + size > cMaxBytesPerAddress)))
        return false;
    Queue& queue = mQueues[address];
    queue.bytes += size;
    mBytes += size;
    queue.tasks.push_back({connection, address, std::move(packet)});
    mHasTask.notify_one();
    return true;
}

void StoreThread::Close(ConnectionId connection, u32 address) {
    const std::lock_guard lock(mMutex);
    // No limit applies here, since a lost task would leave the client's session in memory. Being
    // last in its address's queue, it runs after the packets that came before it.
    mQueues[address].tasks.push_back({connection, address, nullptr});
    mHasTask.notify_one();
}

std::vector<StoreThread::Reply> StoreThread::TakeReplies() {
    eventfd_t count = 0;
    // The signal is reset before the replies are taken. In the other order, a reply that arrives
    // in between would lose its signal and wait for the next one.
    eventfd_read(mWakeUp, &count);
    const std::lock_guard lock(mMutex);
    return std::exchange(mReplies, {});
}

// The thread.

void StoreThread::Run() {
    CheckItemList(0);
    while (const std::optional<Task> task = WaitForTask()) {
        mDatabase->EmptyLog();
        // An idle pass also ends up here, with connection 0, so no real connection may have that
        // number.
        if (!task->packet) {
            mClients.erase(task->connection);
            continue;
        }
        Client& client = mClients.try_emplace(task->connection, mIdentity).first->second;
        // A broken client stays in the map until its connection closes. Otherwise its next packet
        // would start a new session.
        if (client.isBroken)
            continue;
        Reply reply = Handle(*task, &client);
        client.isBroken = reply.packet.empty();
        const std::lock_guard lock(mMutex);
        mReplies.push_back(std::move(reply));
        eventfd_write(mWakeUp, 1);
    }
}

// Takes the next task of the next address. Returns an empty one from time to time, so that the log is emptied.
std::optional<StoreThread::Task> StoreThread::WaitForTask() {
    std::unique_lock lock(mMutex);
    const bool hasTask =
        mHasTask.wait_for(lock, cLongestWait, [this] { return mIsStopping || !mQueues.empty(); });
    if (mIsStopping)
        return std::nullopt;
    if (!hasTask)
        return Task();
    // Takes the next higher address after the last one served, and wraps around. If 5, 9 and 12
    // wait and 9 was last, 12 is next and then 5.
    auto entry = mQueues.upper_bound(mLastAddress);
    if (entry == mQueues.end())
        entry = mQueues.begin();
    mLastAddress = entry->first;
    Queue& queue = entry->second;
    Task task = std::move(queue.tasks.front());
    queue.tasks.pop_front();
    const size_t size = task.packet ? task.packet->dataLength : 0;
    queue.bytes -= size;
    mBytes -= size;
    if (queue.tasks.empty())
        mQueues.erase(entry);
    return task;
}

// The first packet has to be a greeting, and later ones sealed requests. Any failure leaves the
// reply's packet empty, which Run takes as a broken client. The user comes from the key of the
// session, not from the request.
StoreThread::Reply StoreThread::Handle(const Task& task, Client* client) {
    const std::string_view bytes = GetBytes(*task.packet);
    Session& session = client->session;
    Reply reply;
    reply.connection = task.connection;
    if (!session.HasKeys()) {
        if (session.AcceptGreeting(bytes))
            reply.packet = session.GetGreeting();
        return reply;
    }
    const std::optional<std::string> message = session.Open(cRequestChannel, bytes);
    const std::optional<Request> request = message ? DecodeRequest(*message) : std::nullopt;
    if (!request)
        return reply;
    reply.isAnswer = true;
    reply.packet =
        session.Seal(cRequestChannel, Answer(task, GetUserIdOfKey(session.GetPeerKey()), *request));
    return reply;
}

// Players' games can only ignore a list with a mistake, so the operator has to hear of it.
void StoreThread::CheckItemList(UserId user) {
    if (const std::string mistake = mStore.FindItemListMistake(user); !mistake.empty())
        mReporter(mistake);
}

// Returns the encoded response.
std::string StoreThread::Answer(const Task& task, UserId user, const Request& request) {
    if (mDebts.size() > cMaxDebts)
        std::erase_if(mDebts, [](const auto& entry) { return entry.second.GetAmount() <= 0.0; });
    Debt& debt = mDebts.try_emplace(task.address, mRequestsPerSecond).first->second;
    if (debt.IsTooHigh())
        return Encode(Response(Status::Busy));
    const Response response = mLimits.Answer(task.address, user, request);
    if (response.status == Status::Refused && response.handle == cNoRoom)
        mReporter(mLimits.IsDiskNearlyFull()
                      ? "An upload was refused because the disk is nearly full."
                      : "There is no room for an upload within the limits of the server's storage.");
    if (std::holds_alternative<ListItems>(request))
        CheckItemList(user);
    std::string bytes = Encode(response);
    // The cost is known only once the answer is encoded, so it weighs on the address's next
    // request. Request and answer of 64 KB together cost 1 + 2 = 3 requests. A Busy reply costs
    // nothing.
    debt.Add(1.0 + static_cast<f64>(task.packet->dataLength + bytes.size()) / cBytesPerRequest);
    return bytes;
}

} // namespace host::online
