#include "game/core/world/gamesession.h"

#include "engine/audio/kzaudiomanager.h"
#include "engine/networking/kzplayers.h"
#include "game/core/descriptions/missiondescription.h"

GameSession* gpGameSession = nullptr;
GameMenus* gpGameMenus = nullptr;
bool gOpenMainMenuOnMenuStart = true;

MultiplayerMode GameSession::GetMultiplayerMode() const {
    const MissionDescription* mission = GetMissionDescription();
    return mission ? mission->mMultiplayerMode : MultiplayerMode::SinglePlayer;
}

bool GameSession::IsDuplicatedLevel() const {
    return GetMultiplayerMode() == MultiplayerMode::TwoPlayers;
}

GameWorld* GetSessionWorld() {
    return gpGameSession ? gpGameSession->GetWorld() : nullptr;
}

MissionSystem* GetSessionMissionSystem() {
    return gpGameSession ? gpGameSession->GetMissionSystem() : nullptr;
}

f32 GetMissionTime() {
    return gpGameSession ? gpGameSession->GetMissionTime() : 0.0f;
}

bool IsMatch() {
    return gpGameSession && gpGameSession->IsDuplicatedLevel();
}

u32 GetInputPlayerId(u32 user) {
    return IsOfflineMultiplayerMission() && (user == 1 || user == 2) ? user : GetLocalPlayerId();
}

void RefuseInput(const KZString& reason) {
    if (gpAudioManager)
        gpAudioManager->PlayCue("UI_action_fails", cNoHandle);
    if (gpGameSession)
        gpGameSession->ShowRefusal(reason);
}
