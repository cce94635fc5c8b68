#pragma once

// The network side of one player's lobbies. It finds hubs on the local network and on the community's server, runs a
// hub for a lobby that the player creates without a server, and keeps the connection to the current hub. Used by one
// thread, which must call Update every few milliseconds.

#include "host/online/discovery.h"
#include "host/online/hubconnection.h"
#include "host/online/lobbyhub.h"

namespace host::online {

// A community's server, with the key that it showed when it was first reached.
struct KnownServer {
    std::string address;
    PublicKey key{};
};

class LobbyLink {
public:
    using Deliver = std::function<void(LobbyMessage message)>;

    LobbyLink(const Identity* identity, User user, Deliver deliver)
        : mIdentity(identity), mUser(std::move(user)), mDeliver(std::move(deliver)) {}

    void SetServer(std::optional<KnownServer> server) { mServer = std::move(server); }
    // Search is answered by one Found, and Create and Join by one Entered. Present lasts until Leave, or until
    // somebody joins.
    void Send(const LobbyMessage& message);
    // Also ends a search. Nothing is sent afterwards.
    void Leave();

    void Update();
    bool IsIdle() const { return !mConnection && !mDiscovery; }
    // Returns the descriptors that become readable when Update has urgent work. Either may be -1.
    std::array<int, 2> GetSockets() const;

private:
    using Clock = std::chrono::steady_clock;
    using Kind = LobbyMessage::Kind;

    struct HubAddress {
        ENetAddress address;
        UserId owner;
    };
    struct Search {
        LobbyMessage question;
        Clock::time_point start = Clock::now();
        Clock::time_point lastRival = {}; // when we last heard a player who has searched for longer
        bool isAnswered = false;          // a server has answered
    };

    struct Neighbour {
        User user;
        UserId server = 0; // the id of the server's key, or 0 for a player who uses none
        LobbyId declined = 0;
        Clock::time_point lastSign;
    };

    bool UsesServer() const;
    void Enter(const LobbyMessage& request);
    void OpenHub();
    std::unique_ptr<HubConnection> Connect(const ENetAddress& address, UserId hubId) const;
    std::unique_ptr<HubConnection> ConnectToServer() const;
    void Disconnect();
    void OnConnectionLost();
    void UpdateHub();
    void TryToMoveToServer();
    bool MoveToNeighbour(const LobbyMessage& invitation);
    void SendToHub(const LobbyMessage& message);
    void OnHubMessage(const LobbyMessage& message);
    void OnBroadcast(const LobbyMessage& message, u32 sender);
    void Remember(const LobbyMessage& message, u32 sender);
    bool IsWanted(const Lobby& lobby) const;
    void StartSearch(LobbyMessage question);
    void FinishSearch(std::vector<Lobby> lobbies);
    void Repeat();

    const Identity* mIdentity;
    User mUser;
    Deliver mDeliver;
    std::optional<KnownServer> mServer;
    Clock::time_point mServerRetry; // After a failure, the local network is used until this time.

    HostPointer mHubHost;
    std::optional<LobbyHub> mHub; // declared after its host, so that it is destroyed first
    std::unique_ptr<HubConnection> mConnection;
    bool mIsOnServer = false;
    std::optional<LobbyMessage> mEntering;
    LobbyId mLobby = 0;

    // The request that opened the player's own lobby, until somebody is invited to it on this machine.
    std::optional<LobbyMessage> mMovableLobby;
    std::optional<LobbyMessage> mInvitation; // sent once the lobby has moved to this machine
    std::unique_ptr<HubConnection> mServerAttempt;

    std::optional<Discovery> mDiscovery;
    std::map<LobbyId, HubAddress> mHubAddresses;
    // The lobbies on the local network to which the player has gone, and when. A search passes over them for a minute.
    std::map<LobbyId, Clock::time_point> mVisitedLobbies;
    std::optional<Search> mSearch;
    u64 mSearchStart = 0; // Searches that follow each other closely count as one.
    bool mIsPresent = false;
    std::map<UserId, Neighbour> mPresent; // on the local network
    LobbyMessage mPresentOnServer;        // the hub's last answer
    LobbyId mDeclined = 0;                // the lobby to which the player was last invited in vain
    Clock::time_point mLastSearchEnd, mNextRepeat, mNextAnswer;
};

} // namespace host::online
