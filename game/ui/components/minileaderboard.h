#pragma once

// Fills a small leaderboard inside a menu with up to five scores: the player's own, then those of friends. It
// asks for one board at a time, beginning with the chosen difficulty and going on from the hardest of the others.
// The scene that owns it binds mClip to the panel's clip.

#include "engine/messages/kzmessagetarget.h"
#include "engine/online/leaderboardlistener.h"
#include "engine/ui/kzflash.h"

class MiniLeaderboard : public KZMessageTarget {
public:
    // Repeating the choice changes nothing.
    void SetLeaderboard(const KZString& missionId, const KZString& loadoutId, const KZString& difficultyId);

    void HandleMessage(KZMessage* message) override;

    KZFlashValue mClip;

private:
    struct Entry {
        KZLeaderboardEntry mEntry;
        KZString mDifficultyId;
    };

    void Request();
    void OnLeaderboardDataReady(const KZMessage* message);
    void Publish(const char* error);

    KZString mMissionId;
    KZString mLoadoutId;
    KZArray<KZString> mDifficultyIds; // in the order in which they are asked for
    u32 mStep = 0;                    // the difficulty of the current request
    bool mIsAskingForFriends = false;
    u32 mRequestId = 0;
    bool mIsServerSilent = false; // during the latest answer
    KZArray<Entry> mEntries;

    KZ_CLASS(MiniLeaderboard, KZMessageTarget)
};
