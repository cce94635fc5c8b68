#pragma once

// What a player does in one mission. plans/README.md describes the file.

#include "engine/math/kzvector.h"
#include "tests/play/gamedriver.h"

#include <optional>

struct PlanAction {
    enum class Kind { Build, Upgrade, Sell, BoostAura, SpecialWeapon, MasterKey, CheckpointBack, Leave };

    Kind mKind = Kind::Build;
    f32 mTime = 0.0f; // in seconds of play
    u32 mPlayerId = 1;
    KZVector2 mPlace = {};
    std::string mName = {}; // of the tower, the aura, or what a shot is aimed at
    i32 mNumber = 0;        // the master key's event, or how many checkpoints or targets
    bool mSellAll = false;
    u32 mLine = 0; // in the file
};

struct Plan {
    MissionChoice mMission;
    std::string mExpectedResult = {};
    std::vector<std::string> mExpectedMedals = {}; // A win must earn one of them, if there are any.
    std::vector<u32> mSeeds = {};
    u32 mSpeed = 1; // 3 is fast forward
    std::vector<PlanAction> mActions = {};
    std::vector<PlanAction> mAimedShots = {}; // They do not hold up the other actions.
    bool mIsForTwoMachines = false;
    bool mHasBadNetwork = false;
};

// Returns nothing, and an error for each mistake, if the file is no plan.
std::optional<Plan> ReadPlan(const std::filesystem::path& path, std::vector<std::string>* errors);
