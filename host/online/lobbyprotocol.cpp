#include "host/online/lobbyprotocol.h"

#include <sodium.h>

#include <algorithm>

namespace host::online {

namespace {

// From the highest bit down, an id has 8 bits of universe, 4 of account type, 20 of instance and 32 of
// account number.
enum AccountType : u64 { Individual = 1, GameServer = 3, AnonymousServer = 4, ContentServer = 7, Chat = 8 };
constexpr u64 cLobbyBit = u64{1} << 50;

} // namespace

const User* Lobby::FindMember(UserId user) const {
    const auto found = std::ranges::find(members, user, &User::id);
    return found != members.end() ? &*found : nullptr;
}

std::string Lobby::GetValue(std::string_view key) const {
    const auto found = std::ranges::find(data, key, &LobbyValue::key);
    return found != data.end() ? found->value : std::string();
}

bool Lobby::HasValues(const std::vector<LobbyValue>& values) const {
    return std::ranges::all_of(values,
                               [&](const LobbyValue& each) { return GetValue(each.key) == each.value; });
}

const Lobby& LobbyMessage::GetLobby() const {
    static const Lobby none;
    return lobbies.empty() ? none : lobbies[0];
}

IdType GetIdType(u64 id) {
    const u64 universe = id >> 56, type = id >> 52 & 0xF, instance = id >> 32 & 0xFFFFF;
    const bool hasAccount = static_cast<u32>(id) != 0;
    if (universe < 1 || universe > 4 || type < 1 || type > 10 ||
        (type == Individual && (!hasAccount || instance > 4)) ||
        (type == ContentServer && (!hasAccount || instance != 0)) || (type == GameServer && !hasAccount))
        return IdType::Invalid;
    if (type == Chat && (id & cLobbyBit))
        return IdType::Lobby;
    return type == GameServer || type == AnonymousServer ? IdType::GameServer : IdType::Other;
}

u64 MakeRandomId(IdType type) {
    const u64 kind = type == IdType::Lobby ? u64{Chat} << 52 | cLobbyBit : u64{AnonymousServer} << 52;
    return u64{1} << 56 | kind | (randombytes_uniform(UINT32_MAX) + 1);
}

} // namespace host::online
