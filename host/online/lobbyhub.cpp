#include "host/online/lobbyhub.h"

#include <sodium.h>

#include <algorithm>
#include <utility>

namespace host::online {

namespace {

using namespace std::chrono_literals;

constexpr auto cHelloTimeout = 10s;
constexpr auto cMemory = 1500ms; // how long presence is remembered; it is repeated
// Later searchers wait this long for an earlier one to create a lobby, and as long again for the lobby's values. Each
// lost packet adds about a second to those steps.
constexpr auto cSearchMemory = 6s;
constexpr size_t cMaxListed = 3; // so that the fullest lobbies still fit into one message
constexpr size_t cMaxPresent = 64;
constexpr size_t cMaxTicketSize = 1024;
// Of two players who have each opened a lobby, the one whose lobby has the higher id moves to the other's. Lobbies on a server
// have this bit, because their owners can also reach the local network, but not the other way round.
constexpr LobbyId cServerBit = u64{1} << 31;
constexpr f64 cBytesPerRequest = 128 << 10; // what a message costs that is no packet of a match
constexpr f64 cQuestionsPerSecond = 200.0;  // from one address, where 32 players may search

void SetValue(std::vector<LobbyValue>* data, const LobbyValue& entry) {
    if (entry.key.size() > cMaxLobbyValueSize || entry.value.size() > cMaxLobbyValueSize)
        return;
    if (const auto found = std::ranges::find(*data, entry.key, &LobbyValue::key); found != data->end())
        *found = entry;
    else if (data->size() < cMaxLobbyValues)
        data->push_back(entry);
}

bool IsSameSecret(const std::string& a, const std::string& b) {
    return !a.empty() && a.size() == b.size() && sodium_memcmp(a.data(), b.data(), a.size()) == 0;
}

} // namespace

LobbyHub::Player* LobbyHub::Room::Find(UserId user) const {
    const auto found =
        std::ranges::find_if(players, [=](const Player* each) { return each->user.id == user; });
    return found != players.end() ? *found : nullptr;
}

void LobbyHub::Room::Tell(LobbyMessage message) const {
    if (message.kind != Kind::Chat)
        message.lobbies = {lobby};
    for (Player* player : players)
        player->channel.Send(message);
}

bool LobbyHub::HandleEvent(const ENetEvent& event) {
    if (event.type == ENET_EVENT_TYPE_CONNECT && event.data == cLobbyConnection) {
        mPlayers.try_emplace(event.peer, event.peer, mIdentity).first->second.channel.Greet();
        return true;
    }
    const auto found = mPlayers.find(event.peer);
    if (found == mPlayers.end())
        return false;
    Player* player = &found->second;
    if (event.type != ENET_EVENT_TYPE_RECEIVE) {
        Drop(event.peer);
        return true;
    }

    player->debt.Add(static_cast<f64>(event.packet->dataLength));
    if (const auto message = player->channel.Receive(event); message && !player->debt.IsTooHigh())
        Handle(player, *message);
    if (player->debt.IsTooHigh())
        Drop(event.peer);
    return true;
}

void LobbyHub::Update() {
    const auto now = Clock::now();
    if (now < mNextSweep)
        return;
    mNextSweep = now + 100ms;
    std::erase_if(mSearchers, [&](const auto& entry) { return now - entry.second.lastSign > cSearchMemory; });
    std::erase_if(mQuestions, [](const auto& entry) { return entry.second.GetAmount() <= 0.0; });
    for (auto entry = mPlayers.begin(); entry != mPlayers.end();) {
        Player& player = entry->second;
        player.channel.Update();
        if (player.channel.IsBroken() || (!player.user.id && now - player.connected > cHelloTimeout)) {
            Leave(&player);
            entry = mPlayers.erase(entry);
        } else {
            ++entry;
        }
    }
}

LobbyHub::Standing LobbyHub::GetStanding(const ENetPeer* peer) const {
    const auto player = mPlayers.find(peer);
    if (player == mPlayers.end() || !player->second.user.id)
        return Standing::Stranger;
    const auto room = mRooms.find(player->second.lobby);
    return room != mRooms.end() && room->second.players.size() > 1 ? Standing::Playing : Standing::Waiting;
}

void LobbyHub::Drop(ENetPeer* peer) {
    const auto player = mPlayers.find(peer);
    if (player == mPlayers.end())
        return;
    Leave(&player->second);
    mPlayers.erase(player);
}

std::vector<Lobby> LobbyHub::FindLobbies(const std::vector<LobbyValue>& values) const {
    std::vector<Lobby> found;
    for (const auto& [id, room] : mRooms) {
        if (found.size() < cMaxListed && room.isPublic && room.players.size() < room.maxMembers &&
            room.lobby.HasValues(values))
            found.push_back(room.lobby);
    }
    return found;
}

// Each answer takes a look at all players or lobbies. Clients repeat these questions, so those of an address that asks too
// much can stay unanswered.
bool LobbyHub::MayAsk(u32 address) {
    Debt& questions = mQuestions.try_emplace(address, cQuestionsPerSecond).first->second;
    if (questions.IsTooHigh())
        return false;
    questions.Add(1.0);
    return true;
}

void LobbyHub::Handle(Player* player, const LobbyMessage& message) {
    if (message.kind != Kind::ToServer && message.kind != Kind::ToClient)
        player->debt.Add(cBytesPerRequest);
    if (!player->user.id) {
        player->user = {GetUserIdOfKey(player->channel.GetPeerKey()),
                        message.user.name.substr(0, cMaxUserNameSize)};
    } else if ((message.kind == Kind::Search || message.kind == Kind::Present) && !MayAsk(player->address)) {
        return;
    } else if (message.kind == Kind::Search) {
        AnswerSearch(player, message);
    } else if (message.kind == Kind::Present) {
        AnswerPresence(player, message);
    } else if (const auto room = mRooms.find(player->lobby); room != mRooms.end()) {
        HandleInRoom(player, &room->second, message);
    } else if (message.kind == Kind::Join) {
        mSearchers.erase(player->user.id);
        Enter(player, message.id);
    } else if (message.kind == Kind::Create) {
        if (const auto searcher = mSearchers.find(player->user.id); searcher != mSearchers.end())
            searcher->second.lastSign = Clock::now();
        const LobbyId randomId = MakeRandomId(IdType::Lobby);
        const LobbyId id = mOnlyCreator ? randomId & ~cServerBit : randomId | cServerBit;
        if (!mOnlyCreator || mOnlyCreator == player->user.id)
            mRooms.try_emplace(id, Room{{id, player->user.id},
                                        message.flag,
                                        std::clamp<size_t>(message.id, 1, cMaxLobbyMembers),
                                        {player->user.id}});
        Enter(player, id);
    }
}

void LobbyHub::HandleInRoom(Player* player, Room* room, const LobbyMessage& message) {
    if (message.kind == Kind::Chat && message.text.size() <= cMaxChatSize) {
        room->Tell({.kind = Kind::Chat, .text = message.text, .user = player->user});
    } else if (message.kind == Kind::SetTicket && message.text.size() <= cMaxTicketSize) {
        player->ticket = message.text;
    } else if (message.kind == Kind::ToServer) {
        if (message.id == room->lobby.gameServer && message.text.size() <= cMaxPeerPacketSize)
            room->Find(room->lobby.owner)
                ->channel.Send(
                    {Kind::ToServer, message.id, message.flag, message.text, {player->user.id, ""}});
    } else if (player->user.id == room->lobby.owner) {
        HandleOwner(player, room, message);
    }
}

void LobbyHub::HandleOwner(Player* player, Room* room, const LobbyMessage& message) {
    Player* const named = room->Find(message.id);
    switch (message.kind) {
        case Kind::ToClient:
            if (named && message.text.size() <= cMaxPeerPacketSize)
                named->channel.Send({Kind::ToClient, room->lobby.gameServer, message.flag, message.text});
            return;
        case Kind::CheckTicket: // A ticket can be used only once.
            return player->channel.Send(
                {.kind = Kind::TicketChecked,
                 .flag = named && IsSameSecret(std::exchange(named->ticket, {}), message.text),
                 .user = {message.id, ""}});
        case Kind::Invite:
            if (message.GetLobby().members.empty() || room->invited.size() > cMaxPresent)
                return;
            room->invited.insert(message.GetLobby().members[0].id);
            for (auto& [peer, other] : mPlayers) {
                if (other.user.id == message.GetLobby().members[0].id &&
                    Clock::now() - other.lastPresent < cMemory)
                    other.channel.Send(
                        {.kind = Kind::Invite, .user = player->user, .lobbies = {room->lobby}});
            }
            return;
        case Kind::SetPublic:
            room->isPublic = message.flag;
            return;
        case Kind::SetData:
            for (const LobbyValue& entry : message.GetLobby().data)
                SetValue(&room->lobby.data, entry);
            break;
        case Kind::SetOwner:
            room->lobby.owner = named ? message.id : room->lobby.owner;
            break;
        case Kind::SetGameServer:
            room->lobby.gameServer = message.id;
            break;
        default:
            return;
    }
    room->Tell({Kind::Changed});
}

void LobbyHub::AnswerSearch(Player* player, const LobbyMessage& search) {
    const std::vector<Lobby> found = FindLobbies(search.GetLobby().data);
    // Nobody waits for the lobby of a player who has one.
    if (player->lobby)
        return player->channel.Send({.kind = Kind::Found, .lobbies = found});
    const auto now = Clock::now();
    // The order of arrival counts. A player who began earlier but was slow to connect has kept nobody waiting.
    Searcher& own = mSearchers[player->user.id];
    if (std::exchange(own.searchId, search.id) != search.id)
        own.start = now;
    own.lastSign = now;
    const bool isSecond = std::ranges::any_of(mSearchers, [&](const auto& other) {
        return std::pair(other.second.start, other.first) < std::pair(own.start, player->user.id);
    });
    player->channel.Send({.kind = Kind::Found, .flag = isSecond, .lobbies = found});
}

void LobbyHub::AnswerPresence(Player* player, const LobbyMessage& presence) {
    player->lastPresent = Clock::now();
    player->declined = presence.GetLobby().id;
    Lobby others, decliners;
    for (const auto& [peer, other] : mPlayers) {
        if (other.user.id == player->user.id || player->lastPresent - other.lastPresent >= cMemory ||
            others.members.size() >= cMaxPresent)
            continue;
        others.members.push_back(other.user);
        if (player->lobby && other.declined == player->lobby)
            decliners.members.push_back({other.user.id, ""});
    }
    player->channel.Send({.kind = Kind::Present, .lobbies = {others, decliners}});
}

void LobbyHub::Enter(Player* player, LobbyId id) {
    const auto found = mRooms.find(id);
    Room* room = found != mRooms.end() ? &found->second : nullptr;
    if (!room || room->players.size() >= room->maxMembers || room->Find(player->user.id) ||
        !(room->isPublic || room->invited.contains(player->user.id)))
        return player->channel.Send({Kind::Entered});
    room->lobby.members.push_back(player->user);
    room->Tell({.kind = Kind::Joined, .user = player->user});
    room->players.push_back(player);
    player->lobby = id;
    player->channel.Send({.kind = Kind::Entered, .lobbies = {room->lobby}});
}

void LobbyHub::Leave(Player* player) {
    const auto found = mRooms.find(std::exchange(player->lobby, 0));
    if (found == mRooms.end())
        return;
    Room& room = found->second;
    std::erase(room.players, player);
    std::erase_if(room.lobby.members, [&](const User& user) { return user.id == player->user.id; });
    room.Tell({.kind = Kind::Left, .user = player->user});
    if (player->user.id != room.lobby.owner) {
        // A game leaves the lobby when its guest does. One that stays does not react, and must not catch the next guest.
        room.isPublic = false;
        return;
    }
    for (Player* guest : room.players)
        guest->lobby = 0;
    mRooms.erase(found);
}

} // namespace host::online
