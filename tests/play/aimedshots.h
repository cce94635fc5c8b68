#pragma once

// Fires a plan's aimed shots of the special weapon, and checks that each of them has an effect.

#include "tests/play/plan.h"

#include <span>

class AimedShots {
public:
    explicit AimedShots(std::span<const PlanAction> shots) : mWaiting(shots) {}

    // Fires the next shot if its time has come, the weapon is ready and enough targets stand together.
    void TryNext(f32 time);

    u32 GetNumHits() const { return mNumHits; }
    u32 GetNumMisses() const { return mNumMisses; }

private:
    std::span<const PlanAction> mWaiting;
    u32 mNumHits = 0;
    u32 mNumMisses = 0;
};
