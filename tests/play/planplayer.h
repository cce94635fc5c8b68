#pragma once

// Plays a plan in the running game, and describes the game's state.

#include "tests/play/plan.h"

class BuildableBlock;

struct PlayResult {
    std::string mResult = "not started"; // or "won", "lost", "left" or "unfinished"
    std::string mMedal = "None";
    f32 mScore = 0.0f;
    u32 mCores = 0; // that player 1 has not lost
    u32 mSteps = 0;
    u32 mSkippedActions = 0;
    u32 mHits = 0; // of the aimed shots
    u32 mMisses = 0;
    std::string mDigest;
};

// Starts the mission and plays it to its end. With a folder it saves a picture of each wave there.
GameScript PlayPlan(const Plan& plan, std::filesystem::path pictureFolder, PlayResult* result);

// Posts the action's request, and returns whether the game has granted it.
bool TryAction(const PlanAction& action);
// The highest pad at the place, which may be the top of a boost tower. Null when there is none.
BuildableBlock* FindPad(const KZVector2& place);

// One line for the script's position, each player, and each tower, mob, core and projectile. Numbers are exact.
std::string DescribeGameState();
