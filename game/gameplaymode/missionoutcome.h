#pragma once

// Decides when a mission is over and who has won, awards the medal, and credits the time played. Only the
// authority decides. It announces the end with MissionEnded, which every machine then handles.

#include "engine/core/kzruntimehandle.h"

#include <optional>

class GameSession;
struct KZMessageData_MissionEnded;
struct MissionDescription;

// "Gold", "Silver", "Bronze" or "None".
const char* ChooseMedal(const MissionDescription& mission, f32 score);

struct MissionOutcome {
    // Takes one fixed step, and posts MissionEnded once. Returns true once after a defeat, when the player has had time to
    // see it and it has not been announced yet.
    bool CheckMissionEnd(const GameSession& session, f32 step, RuntimeHandle sender);
    // Announces a defeat without further delay.
    static void AnnounceDefeat(RuntimeHandle sender);
    // Takes over the authority's scores and winners, and returns whether this machine's player has won.
    bool ReadResult(const KZMessageData_MissionEnded& result);
    static void AwardMedal(const GameSession& session, RuntimeHandle sender);
    // Credits one threshold's worth of play time once more than that has accumulated. A threshold of 0 credits all of
    // it.
    void AwardPlaytime(f32 missionTime, f32 threshold, RuntimeHandle sender);

    bool mMissionEnded = false;
    bool mIsLost = false;        // by everybody
    bool mHasAsked = false;      // whether the player accepts that
    std::optional<u32> mWinners; // one bit for each, once the end has been announced
    f32 mMissionEndDelay = 5.0f; // seconds between the end and its announcement
    f32 mTimeSinceStart = -1.0f; // It counts from the message Start on.
    f32 mCreditedPlaytime = 0.0f;

private:
    void FindMissionEnd(const GameSession& session, RuntimeHandle sender);
};
