#pragma once

// The messages between the players of a lobby, their hub and the copies of the game on a local network. As
// with requests, a hub never trusts a message to name its sender, but uses the connection's authenticated
// user.

#include "host/online/protocol.h"

namespace host::online {

using LobbyId = u64;

constexpr size_t cMaxLobbyMembers = 8;
constexpr size_t cMaxLobbyValues = 32;
constexpr size_t cMaxLobbyValueSize = 128;
constexpr size_t cMaxChatSize = 4096;
constexpr size_t cMaxPeerPacketSize = 16 << 10;
constexpr size_t cMaxLobbyMessageSize = 32 << 10;

struct LobbyValue {
    std::string key;
    std::string value;

    bool operator==(const LobbyValue&) const = default;
    static auto Fields(auto& self) { return std::tie(self.key, self.value); }
};

struct Lobby {
    LobbyId id = 0;
    UserId owner = 0;
    u64 gameServer = 0; // the id under which the owner's game server takes peer packets
    std::vector<User> members = {};
    std::vector<LobbyValue> data = {};

    const User* FindMember(UserId user) const;
    // Returns an empty string if the key has no value.
    std::string GetValue(std::string_view key) const;
    bool HasValues(const std::vector<LobbyValue>& values) const;

    static auto Fields(auto& self) {
        return std::tie(self.id, self.owner, self.gameServer, self.members, self.data);
    }
};

// Each kind uses the members that its comment names. The enumerators' values are sent over the network, so
// add new ones only at the end.
struct LobbyMessage {
    enum class Kind : u8 {
        Hello,         // user: the sender's name
        Search,        // id: when the sender began to search; lobbies[0].data: the values wanted
        Found,         // lobbies; flag: somebody has searched for longer. In a broadcast, id: the hub's port.
        Create,        // flag: public; id: the greatest number of members
        Join,          // id
        Entered,       // lobbies[0], or none if the lobby is full or gone
        Changed,       // lobbies[0]
        Joined,        // user, lobbies[0]
        Left,          // user, lobbies[0]
        SetData,       // lobbies[0].data
        SetPublic,     // flag
        SetOwner,      // id
        SetGameServer, // id
        Chat,          // text; from the hub also user
        Present,       // user wants to be invited, but has declined to come to lobbies[0]. From the hub,
        // lobbies[0].members: who else does; lobbies[1].members: who declines the receiver's lobby.
        Invite,        // lobbies[0].members[0] is invited by user. In a broadcast, id: the hub's port.
        ToServer,      // text: a peer packet; flag: reliable; from the hub also user, the sender
        ToClient,      // like ToServer; id: the receiver, or from the hub, the game server
        SetTicket,     // text; empty cancels the sender's ticket
        CheckTicket,   // id: whose; text
        TicketChecked, // user; flag: valid
    };

    Kind kind = Kind::Hello;
    u64 id = 0;
    bool flag = false;
    std::string text = {};
    User user = {};
    std::vector<Lobby> lobbies = {};

    // Returns the first lobby, or an empty one if the message has none.
    const Lobby& GetLobby() const;

    static auto Fields(auto& self) {
        return std::tie(self.kind, self.id, self.flag, self.text, self.user, self.lobbies);
    }
};

std::string Encode(const LobbyMessage& message);
std::optional<LobbyMessage> DecodeLobbyMessage(std::string_view bytes);

// The ids of lobbies and game servers carry their type in the upper half. User ids are hashes, and have none.
enum class IdType { Invalid, Lobby, GameServer, Other };
IdType GetIdType(u64 id);
u64 MakeRandomId(IdType type);

} // namespace host::online
