#pragma once

// The screens through which players find each other and talk.

#include "engine/online/kzlobbies.h"
#include "game/ui/menus/menuscreen.h"

// Shows the lobby's chat over the game, and sends what the player types.
class MultiplayerChat : public VLUISceneScaleform {
public:
    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;
    bool HandleButton(u32 inputCode, bool isPressed) override;
    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    void SendChatText(const KZString& text);

    KZ_CLASS(MultiplayerChat, VLUISceneScaleform)
};

// The player chooses what to play, and then queues for a stranger or, if the scene's parameter is 1, invites a
// friend. Between two matches the lobby's owner chooses the next mission here.
class MultiplayerJoinQueue : public MenuScreen {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;
    void HandleMessage(KZMessage* message) override;
    void OnNotify(f32 deltaTime) override;

    void OnPressedQueueJoin(const KZString& campaignId, const KZString& chapterId, const KZString& missionId);
    void OnPressedQueueLeave();
    // The index is that of the list which the movie was last given.
    void OnPressedInvite(i32 index, const KZString& campaignId, const KZString& chapterId,
                         const KZString& missionId);

private:
    void GoBack() override;
    void UpdateFriends();
    const char* DescribeFriend(const KZLobby& lobby, u64 friendId) const;
    void UpdateInvitation(KZLobby* lobby, f32 deltaTime);
    void UpdateQuestion(KZLobby* lobby, f32 deltaTime);

    bool mIsWithFriend = false;
    const char* mShownStatus = nullptr;
    KZArray<u64> mShownFriends;
    KZArray<const char*> mShownAnswers; // for each of them
    KZSet<u64> mInvitedFriends;
    std::optional<KZLobbyInvitation> mInvitation; // until the player has answered it
    f32 mInvitationAge = 0.0f;
    KZSafePtr<VLUISceneScaleform> mQuestion; // whether the player accepts it
    f32 mSendersAbsence = 0.0f;              // in seconds

    KZ_CLASS(MultiplayerJoinQueue, VLUISceneScaleform)
};

// Nothing measures the queue, so these figures are fixed, and the game does not show this panel.
class MultiplayerQueueStatus : public VLUISceneScaleform {
public:
    void RegisterCallbacks(const KZSceneParams& params) override;

private:
    i32 GetTotalPlayers() const { return 1000; }
    KZString GetAverageWait() const;
    KZString GetYourWait() const;

    KZ_CLASS(MultiplayerQueueStatus, VLUISceneScaleform)
};
