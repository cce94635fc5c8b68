#pragma once

// Who takes part in the game, and which of them this machine is. Players are 1 and 2. These functions work
// without a network manager too, and then describe one player who is offline.

#include "engine/utilities/kztypes.h"

// Returns the number of members in the current lobby, or 0 without one.
i32 GetNumLobbyMembers();
// Returns true if another machine takes part.
inline bool IsOnline() {
    return GetNumLobbyMembers() > 1;
}
// Returns true while the players in the lobby have not agreed on a match yet. Each may still have a mission of their own, but
// IsOnline is true, and IsAuthority is false.
bool IsMatchPending();
// Returns true if this machine decides what happens, because it is offline or the host.
bool IsAuthority();
// Returns true if two players share this machine in a two-player mission.
bool IsOfflineMultiplayerMission();
// Returns true if there is a second player, on this machine or another.
inline bool IsTwoPlayerGame() {
    return IsOnline() || IsOfflineMultiplayerMission();
}

// Returns this machine's player, which is 2 on a client and 1 otherwise.
u32 GetLocalPlayerId();
// Returns the id under which this machine stores a player's statistics. The local player is always stored as
// 1, so a client swaps the two ids. In a network game, an invalid id maps to 1.
u32 MapPlayerIdToLocal(u32 playerId);
