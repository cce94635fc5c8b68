#include "engine/networking/kzplayers.h"

#include "engine/networking/kznetworkgame.h"
#include "engine/networking/kznetworkmanager.h"

i32 GetNumLobbyMembers() {
    const KZNetworkGame* game = KZGetNetworkGame();
    return game ? game->GetNumLobbyMembers() : 0;
}

bool IsMatchPending() {
    return IsOnline() && KZGetNetworkGame()->GetStatus() < KZNetworkGame::Status::InitConnection;
}

bool IsAuthority() {
    const KZNetworkGame* game = KZGetNetworkGame();
    return !game || game->IsAuthority();
}

bool IsOfflineMultiplayerMission() {
    return gpNetworkManager && gpNetworkManager->IsOfflineMultiplayerMission();
}

u32 GetLocalPlayerId() {
    return IsAuthority() ? 1 : 2;
}

u32 MapPlayerIdToLocal(u32 playerId) {
    if (IsOfflineMultiplayerMission())
        return playerId == 1 ? 1 : 2;
    const u32 otherPlayerId = IsAuthority() ? 2 : 1;
    return playerId == otherPlayerId ? 2 : 1;
}
