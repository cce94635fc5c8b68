#pragma once

// Leads two players from their meeting to a match, and on to the next one. It is the game's side of the network
// game: it opens the screens, chooses the mission and switches the mode.
//
// In a lobby, each side publishes its state under a key of its own, and both act on the pair of states. A direct game
// has no lobby, so there the connection's handshake decides the next step.

#include "engine/networking/kznetworkgame.h"
#include "game/networking/towerbacklog.h"
#include "game/ui/gameui.h"

#include <chrono>
#include <optional>

class KZLobby;
struct KZMessageData_ChatEventMsg;

class LobbyFlow : public KZMessageTarget, public KZSessionListener {
public:
    LobbyFlow() { KZNetworkGame::sListener = this; }
    ~LobbyFlow() override { KZNetworkGame::sListener = nullptr; }

    // Combines the id that the owner offers with the one that the member wants. Empty means any.
    static KZString MostRestrictiveId(const KZString& offered, const KZString& wanted);

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;

    // The implementation of KZSessionListener.
    bool IsReadyForSession() const override;
    void UpdateSession() override;
    KZString GetMissionName() const override { return mMissionName; }
    KZString GetMissionVersion() const override;
    bool IsWorldReady() const override;
    void OnStateEntered(KZStateMachineConnection::StateId id) override;
    bool IsMissionPlayable(const KZString& assetName) const override;
    void OnMissionMissing() override;
    bool HoldBack(const KZMessage& message) override;
    void OnPeerWantsAnotherMatch() override;
    void OnSessionLost(KZSessionLoss reason = KZSessionLoss::Unknown) override;

private:
    void OnLobbyEntered();
    void OnChatEvent(const KZMessageData_ChatEventMsg& event);
    void OnReadyCheck(bool isReady);
    void OnReadyToPlayAgain();
    void HandleLobbyDataChange();
    void EvaluateAsOwner(const KZString& memberState);
    void EvaluateAsMember(const KZLobby& lobby, const KZString& ownerState);
    void UpdateDirectGame();
    void HandleStartToPlay();
    void Leave(const KZString& lostName, bool returnToMenu);
    const char* ExplainLoss(KZSessionLoss reason);
    void ShowLoss(const KZString& lostName);
    bool HasJustStoodStill();
    bool IsPartnerSilent() const;
    void UpdateSummary();

    void ChooseMission();
    void SelectMission(const KZString& missionId);
    void SelectMissionOfMatch();
    void RestoreSelections();
    void LoadMission();
    void CancelMission();
    void OpenLoadout();
    void ShowWaiting(const char* text);
    void StartPlaying();

    TowerBacklog mTowerBacklog;
    KZString mMissionName; // of the match, once it is known
    KZString mPartnerName;
    KZString mPartnerState; // A direct game only knows whether the partner wants another match.
    std::chrono::steady_clock::time_point mReadyCheckStart;
    // When the partner last sent a game message. This is set during a match.
    std::optional<std::chrono::steady_clock::time_point> mLastGameMessage;
    f64 mLastUpdate = 0.0, mStandstillEnd = -1e9; // in seconds, which also pass while the machine sleeps
    const char* mLossText = nullptr;              // See ExplainLoss.
    bool mIsWorldReady = false;
    bool mIsWaitingShown = false;
    bool mWantsAnotherMatch = false;
    const char* mShownAnswer = nullptr; // in the summary
};
