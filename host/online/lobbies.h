#pragma once

// One player's lobby, and the peer packets between its members and its owner's game server. The network is served
// by a thread of this class, so a player who loads a level does not seem to be gone. No socket is opened before the
// first Search, Create or Join, and none stays open after Leave.
//
// One thread at a time may use it. Nothing is answered inside a call: answers come as events.

#include "host/online/lobbyprotocol.h"

#include <array>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

namespace host::online {

class Identity;
class LobbyLink;
struct KnownServer;

class Lobbies {
public:
    using Kind = LobbyMessage::Kind;
    enum class Side { Client, GameServer };
    using FindServer = std::function<std::optional<KnownServer>()>;

    // The identity must outlive this object.
    Lobbies(const Identity* identity, User user, FindServer findServer);
    ~Lobbies();

    // Returns the next Found, Entered, Changed, Joined, Left, Chat, Present or Invite event. The current
    // lobby changes only during this call. When the owner leaves or the hub is lost, all other members are
    // reported as Left, and the player is left in a lobby of one. The flag of Left, and of Entered without a
    // lobby, is set if a server was lost.
    std::optional<LobbyMessage> NextEvent();
    // The lobby's id is 0 while the player is not in one.
    const Lobby& GetLobby() const { return mLobby; }

    // The answer is a Found event that lists the public lobbies that have room and match all these values.
    void Search(std::vector<LobbyValue> values);
    // These three leave the current lobby. No event about it follows.
    void Create(bool isPublic, u32 maxMembers);
    void Join(LobbyId id);
    void Leave();

    void Chat(std::string text) { Send({.kind = Kind::Chat, .text = std::move(text)}); }

    // Only the lobby's owner may use these.
    void SetData(LobbyValue entry) {
        Send({.kind = Kind::SetData, .lobbies = {{.data = {std::move(entry)}}}});
    }
    void SetPublic(bool isPublic) { Send({.kind = Kind::SetPublic, .flag = isPublic}); }
    void SetOwner(UserId user) { Send({Kind::SetOwner, user}); }
    void SetGameServer(u64 id) { Send({Kind::SetGameServer, id}); }
    // Shows the player to the others who have called this, until somebody joins. Only they can invite each other.
    void LookForFriends() { Send({Kind::Present}); }
    // The inviter's Present events then list this player as one who declines, until the next invitation.
    void Decline(LobbyId invitation) { Send({.kind = Kind::Present, .lobbies = {{.id = invitation}}}); }
    void Invite(UserId user) { Send({.kind = Kind::Invite, .lobbies = {{.members = {{user, ""}}}}}); }

    // A client sends to the lobby's game server, and the game server to a member. Reliable packets arrive in order.
    void SendPacket(Side from, u64 to, std::string_view bytes, bool isReliable);
    // Returns the side's next ToServer, ToClient, TicketChecked or Left event that NextEvent has already
    // processed. The id is the sender's.
    std::optional<LobbyMessage> NextPeerEvent(Side side);

    // A ticket proves to the game server, once, that its bearer is this member of the lobby.
    std::string IssueTicket();
    void CancelTicket() { Send({Kind::SetTicket}); }
    void CheckTicket(UserId user, std::string ticket) {
        Send({Kind::CheckTicket, user, false, std::move(ticket)});
    }

private:
    using Task = std::function<void(LobbyLink* link)>;

    void Send(LobbyMessage message);
    void Begin(LobbyMessage message);
    void Post(Task task);
    void Run();
    bool Apply(LobbyMessage* event);
    void Part(const User& member, bool isServerLost);

    const Identity* mIdentity;
    User mUser;
    FindServer mFindServer;
    Lobby mLobby;
    std::deque<LobbyMessage> mEvents;
    std::array<std::deque<LobbyMessage>, 2> mPeerEvents;
    std::array<size_t, 2> mNumPeerBytes = {}; // the size of the packets in mPeerEvents
    u32 mStay = 0; // counts calls of Leave, to recognise events from an earlier lobby

    u32 mLinkStay = 0; // The thread's copy of mStay. Only the thread uses this and the next member.
    bool mIsStopping = false;

    std::mutex mMutex; // guards the next two members
    std::vector<Task> mTasks;
    std::deque<std::pair<u32, LobbyMessage>> mInbox;
    int mWakeUp; // an event descriptor
    std::thread mThread;
};

} // namespace host::online
