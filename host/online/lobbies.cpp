/*
 * Passes lobby requests from the caller's thread to a thread that runs a LobbyLink, and brings the
 * events back. Post queues requests as tasks, which Run carries out in order, and the link's
 * events go to mInbox. NextEvent takes them from there, and Apply updates mLobby or sorts them
 * into the queues of NextPeerEvent. Those queues therefore fill only while NextEvent is called.
 * The mutex guards mTasks and mInbox, which both threads use.
 */
#include "host/online/lobbies.h"

#include "host/online/lobbylink.h"

#include <poll.h>
#include <sodium.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <utility>

namespace host::online {

namespace {

constexpr int cPollMilliseconds = 10;
constexpr size_t cTicketSize = 32;
// The limits for a side that does not read its events, as before a match.
constexpr size_t cMaxPeerEvents = 1 << 16;
constexpr size_t cMaxPeerBytes = 4 << 20;

template <class Element>
std::optional<Element> PopFront(std::deque<Element>* queue) {
    if (queue->empty())
        return std::nullopt;
    std::optional<Element> front = std::move(queue->front());
    queue->pop_front();
    return front;
}

} // namespace

Lobbies::Lobbies(const Identity* identity, User user, FindServer findServer)
    : mIdentity(identity),
      mUser(std::move(user)),
      mFindServer(std::move(findServer)),
      mWakeUp(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

Lobbies::~Lobbies() {
    if (mThread.joinable()) {
        // The flag is set by a task, so earlier requests are carried out first and only the thread
        // itself touches the flag. The descriptor is closed after the join, because the thread
        // polls it.
        Post([this](LobbyLink*) { mIsStopping = true; });
        mThread.join();
    }
    close(mWakeUp);
}

// The thread.

void Lobbies::Post(Task task) {
    // Until Begin has started the thread, there is no link to act on, so a task such as the one
    // from Leave in a first Create is dropped.
    if (!mThread.joinable())
        return;
    const std::lock_guard lock(mMutex);
    mTasks.push_back(std::move(task));
    eventfd_write(mWakeUp, 1);
}

void Lobbies::Run() {
    LobbyLink link(mIdentity, mUser, [this](LobbyMessage event) {
        const std::lock_guard lock(mMutex);
        mInbox.emplace_back(mLinkStay, std::move(event));
    });
    while (!mIsStopping) {
        const std::array<int, 2> sockets = link.GetSockets();
        pollfd descriptors[] = {{mWakeUp, POLLIN, 0}, {sockets[0], POLLIN, 0}, {sockets[1], POLLIN, 0}};
        // An idle link sleeps until a request or a datagram arrives. Otherwise, Update runs at
        // least about every 10 ms.
        poll(descriptors, std::size(descriptors), link.IsIdle() ? -1 : cPollMilliseconds);
        eventfd_t count = 0;
        // The counter is reset before the tasks are taken. In the reverse order, a task posted in
        // between would lose its wake-up, and an idle link would sleep on it.
        eventfd_read(mWakeUp, &count);

        std::unique_lock lock(mMutex);
        // The tasks run without the lock, because the link's callback takes the same one.
        const std::vector<Task> tasks = std::exchange(mTasks, {});
        lock.unlock();
        for (const Task& task : tasks)
            task(&link);
        link.Update();
    }
}

// Requests.

void Lobbies::Send(LobbyMessage message) {
    Post([request = std::move(message)](LobbyLink* link) { link->Send(request); });
}

void Lobbies::Begin(LobbyMessage message) {
    if (!mThread.joinable())
        mThread = std::thread(&Lobbies::Run, this);
    // The stay is copied now but reaches mLinkStay only when the thread gets to this task. If
    // Leave raises mStay from 3 to 4, events still carry 3 until then, and NextEvent discards
    // them.
    Post([server = mFindServer(), stay = mStay, this](LobbyLink* link) {
        mLinkStay = stay;
        link->SetServer(server);
    });
    Send(std::move(message));
}

void Lobbies::Search(std::vector<LobbyValue> values) {
    Begin({.kind = Kind::Search, .lobbies = {{.data = std::move(values)}}});
}

void Lobbies::Create(bool isPublic, u32 maxMembers) {
    Leave();
    Begin({Kind::Create, maxMembers, isPublic});
}

void Lobbies::Join(LobbyId id) {
    Leave();
    Begin({Kind::Join, id});
}

void Lobbies::Leave() {
    // This makes every event of the old stay outdated, including those already in mInbox.
    ++mStay;
    mLobby = {};
    mEvents.clear();
    mPeerEvents = {};
    mNumPeerBytes = {};
    Post([](LobbyLink* link) { link->Leave(); });
}

void Lobbies::SendPacket(Side from, u64 to, std::string_view bytes, bool isReliable) {
    Send({from == Side::Client ? Kind::ToServer : Kind::ToClient, to, isReliable, std::string(bytes)});
}

std::string Lobbies::IssueTicket() {
    // The ticket is random bytes rather than text and may contain zeros, so its length must travel
    // with it.
    std::string ticket(cTicketSize, '\0');
    randombytes_buf(ticket.data(), ticket.size());
    Send({.kind = Kind::SetTicket, .text = ticket});
    return ticket;
}

// Events.

std::optional<LobbyMessage> Lobbies::NextEvent() {
    // Apply can use up an event or add several to mEvents, so the loop goes on until there is one
    // to return or the inbox is empty.
    while (mEvents.empty()) {
        std::unique_lock lock(mMutex);
        auto entry = PopFront(&mInbox);
        lock.unlock();
        if (!entry)
            break;
        if (entry->first == mStay && Apply(&entry->second))
            mEvents.push_back(std::move(entry->second));
    }
    return PopFront(&mEvents);
}

std::optional<LobbyMessage> Lobbies::NextPeerEvent(Side side) {
    std::optional<LobbyMessage> event = PopFront(&mPeerEvents[static_cast<size_t>(side)]);
    if (event)
        mNumPeerBytes[static_cast<size_t>(side)] -= event->text.size();
    return event;
}

// Returns true if NextEvent should pass the event on to its caller.
bool Lobbies::Apply(LobbyMessage* event) {
    const auto pass = [&](Side side, u64 sender) {
        auto& queue = mPeerEvents[static_cast<size_t>(side)];
        size_t& numBytes = mNumPeerBytes[static_cast<size_t>(side)];
        // An event that exceeds a limit is dropped. With 4,194,000 bytes waiting, a packet of 300
        // still fits under 4,194,304, but one of 400 does not.
        if (queue.size() < cMaxPeerEvents && numBytes + event->text.size() <= cMaxPeerBytes) {
            numBytes += event->text.size();
            queue.push_back({event->kind, sender, event->flag, std::move(event->text)});
        }
        return false;
    };
    switch (event->kind) {
        case Kind::ToClient:
            return pass(Side::Client, event->id);
        case Kind::ToServer:
        case Kind::TicketChecked:
            return pass(Side::GameServer, event->user.id);
        case Kind::Entered:
        case Kind::Changed:
        case Kind::Joined:
            mLobby = event->GetLobby();
            return true;
        case Kind::Left: {
            // The lobby is over if the event names no lobby or if the owner left. Otherwise, only
            // the one member parts.
            const bool isOver = event->lobbies.empty() || event->user.id == mLobby.owner;
            // The loop needs a copy, because Part erases from mLobby.members.
            for (const User& member : std::vector(mLobby.members)) {
                if (member.id != mUser.id && (isOver || member.id == event->user.id))
                    Part(member, event->lobbies.empty() && event->flag);
            }
            // This must follow the loop, since Part compares each member with the old owner.
            if (isOver)
                mLobby.owner = mUser.id;
            // A player who was alone is told that the lobby is gone.
            if (isOver && mEvents.empty()) {
                // NextEvent calls Apply only while mEvents is empty, so being empty here means
                // that Part has announced nobody.
                mLobby = {};
                mEvents.push_back({.kind = Kind::Entered, .flag = event->flag});
            }
            return false;
        }
        default:
            return true;
    }
}

// Tells everyone concerned: the client side if the owner is gone, the game server side about its
// lost client, and the caller of NextEvent. These notices skip the limits on peer events, so a
// full queue cannot swallow them.
void Lobbies::Part(const User& member, bool isServerLost) {
    if (member.id == mLobby.owner)
        mPeerEvents[static_cast<size_t>(Side::Client)].push_back({Kind::Left, mLobby.gameServer});
    mPeerEvents[static_cast<size_t>(Side::GameServer)].push_back({Kind::Left, member.id});
    mEvents.push_back({.kind = Kind::Left, .flag = isServerLost, .user = member});
    std::erase_if(mLobby.members, [&](const User& each) { return each.id == member.id; });
}

} // namespace host::online
