#pragma once

// Decides when a mission is over and who has won, awards the medal, and credits the time played. Only the
// authority decides, unless it has left a match. It announces the end with MissionEnded, which every machine then handles.

#include "engine/core/kzruntimehandle.h"

#include <optional>

class GameSession;
struct KZMessageData_MissionEnded;
struct MissionDescription;

// "Gold", "Silver", "Bronze" or "None".
const char* ChooseMedal(const MissionDescription& mission, f32 score);

struct MissionOutcome {
    // Takes one fixed step, and posts MissionEnded once.
    void CheckMissionEnd(const GameSession& session, f32 step, RuntimeHandle sender);
    // Returns no value while a match between rivals is undecided. A client, to whom no end has been announced yet, tells by
    // the cores.
    std::optional<u32> FindWinnersOfMatch() const;
    // Takes over the authority's scores.
    static void ReadScores(const KZMessageData_MissionEnded& result);
    static void AwardMedal(const GameSession& session, RuntimeHandle sender);
    // Credits one threshold's worth of play time once more than that has accumulated. A threshold of 0 credits all of
    // it.
    void AwardPlaytime(f32 missionTime, f32 threshold, RuntimeHandle sender);

    bool IsDecided() const { return mDecidedWinners.has_value(); }
    bool IsLost() const { return mDecidedWinners == 0u; } // by everybody

    // One bit for each player. The authority decides the end some seconds before it is announced.
    std::optional<u32> mDecidedWinners, mWinners;
    f32 mMissionEndDelay = 5.0f; // seconds between the end and its announcement
    f32 mTimeSinceStart = -1.0f; // It counts from the message Start on.
    f32 mCreditedPlaytime = 0.0f;
};
