#pragma once

// Keeps lobbies in memory, and carries their members' chat, tickets and peer packets. A community's server has
// one hub. Without a server, the copy of the game that creates a lobby runs a hub for it. Used by one thread.
//
// Only the owner changes a lobby, peer packets stay inside it, and a lobby ends when its owner leaves.

#include "host/online/debt.h"
#include "host/online/lobbychannel.h"

#include <map>
#include <set>

namespace host::online {

class LobbyHub {
public:
    // If `onlyCreator` is set, nobody else may create a lobby. The identity and the ENet host must outlive
    // the hub.
    explicit LobbyHub(const Identity* identity, UserId onlyCreator = 0)
        : mIdentity(identity), mOnlyCreator(onlyCreator) {}

    // Returns false, and leaves the event alone, if it is about another kind of connection.
    bool HandleEvent(const ENetEvent& event);
    // Drops the players who have gone silent or have broken the protocol.
    void Update();
    // How much the owner of a connection would miss it.
    enum class Standing { Stranger, Waiting, Playing };
    Standing GetStanding(const ENetPeer* peer) const;
    // Ends the connection, if it is one of the hub's.
    void Drop(ENetPeer* peer);
    // Returns the public lobbies that have room and match these values.
    std::vector<Lobby> FindLobbies(const std::vector<LobbyValue>& values) const;

private:
    using Clock = std::chrono::steady_clock;
    using Kind = LobbyMessage::Kind;

    static constexpr f64 cBytesPerSecond = 2 << 20;

    struct Player {
        Player(ENetPeer* peer, const Identity* identity)
            : channel(peer, identity, Session::Role::Server), address(peer->address.host) {}

        LobbyChannel channel;
        u32 address;
        User user;
        LobbyId lobby = 0, declined = 0;
        std::string ticket;
        Clock::time_point connected = Clock::now(), lastPresent;
        Debt debt{cBytesPerSecond};
    };

    // This outlasts the player's connection, because a player connects anew to create a lobby.
    struct Searcher {
        u64 searchId = 0;
        Clock::time_point start = Clock::now(), lastSign;
    };

    struct Room {
        Lobby lobby;
        bool isPublic = false;
        size_t maxMembers = 0;
        std::set<UserId> invited = {};
        std::vector<Player*> players = {};

        Player* Find(UserId user) const;
        void Tell(LobbyMessage message) const;
    };

    void Handle(Player* player, const LobbyMessage& message);
    bool MayAsk(u32 address);
    void HandleInRoom(Player* player, Room* room, const LobbyMessage& message);
    void HandleOwner(Player* player, Room* room, const LobbyMessage& message);
    void AnswerSearch(Player* player, const LobbyMessage& search);
    void AnswerPresence(Player* player, const LobbyMessage& presence);
    void Enter(Player* player, LobbyId id);
    void Leave(Player* player);

    const Identity* mIdentity;
    UserId mOnlyCreator;
    std::map<const ENetPeer*, Player> mPlayers;
    std::map<UserId, Searcher> mSearchers;
    std::map<LobbyId, Room> mRooms;
    std::map<u32, Debt> mQuestions; // for each address
    Clock::time_point mNextSweep;
};

} // namespace host::online
