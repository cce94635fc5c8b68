#pragma once

// An answer of the leaderboards, as the leaderboard screen and the small panel both read it.

#include "engine/ui/kzflash.h"

class KZMessage;
class LeaderboardListener;
struct KZLeaderboardEntry;

constexpr const char* cNoLeaderboardEntries = "$ERROR_LEADERBOARD_NO_ENTRIES";

struct LeaderboardAnswer {
    // The message is LeaderboardDataReady.
    static LeaderboardAnswer Read(const KZMessage* message);
    // Returns false, and logs it, for the answer to an earlier request.
    bool IsFor(u32 requestId) const;

    const LeaderboardListener* mListener = nullptr; // holds the entries; null after a failure
    u32 mRequestId = 0;
    const char* mError = ""; // the key of the text that explains a failure
};

// Returns a movie object with the members rank, user, score, diff, isOwn for the player's own score, and lost for that of
// a lost mission. The movie must show the user's name as plain text.
KZFlashValue MakeLeaderboardEntryObject(const KZLeaderboardEntry& entry, const KZString& difficultyId);
