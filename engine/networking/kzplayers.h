#pragma once

// Who takes part in the game, and which of them this machine is. Players are 1 and 2. These functions work
// without a network manager too, and then describe one player who is offline.

#include "engine/utilities/kztypes.h"

// The members of the current lobby, 0 without one.
i32 GetNumLobbyMembers();
// Whether another machine takes part.
inline bool IsOnline() {
    return GetNumLobbyMembers() > 1;
}
// Whether this machine decides what happens: it plays offline, or it is the host.
bool IsAuthority();
// Whether two players share this machine in a mission for two.
bool IsOfflineMultiplayerMission();
// Whether there is a second player, here or on another machine.
inline bool IsTwoPlayerGame() {
    return IsOnline() || IsOfflineMultiplayerMission();
}

// This machine's player: 2 on a client, and 1 otherwise.
u32 GetLocalPlayerId();
// The id under which this machine keeps a player's statistics. Its own player is always 1 there, so a client
// swaps the two. An id that is no player's gives 1.
u32 MapPlayerIdToLocal(u32 playerId);
