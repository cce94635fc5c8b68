#pragma once

// Plays a plan for two on two machines, which are connected directly.

#include "tests/play/machines.h"
#include "tests/play/plan.h"

struct NetworkResult {
    bool mIsGood = false; // Both agree, the result is the expected one, and no assertion has failed.
    f64 mBusiestBytesPerSecond = 0.0; // from the host, in seconds of play, over a whole wave
};

NetworkResult PlayOnTwoMachines(const Plan& plan, const GameOptions& options,
                                const std::filesystem::path& pictureFolder);

// The options with which machine 0 hosts on the port, or machine 1 joins through the relay's.
GameOptions GetDirectOptions(GameOptions options, u32 index, u16 port);
// What both machines must agree on: each player's score, resources and cores, and the towers.
std::string DescribeMatch();
