#pragma once

// The order in which a weapon prefers its candidates. Loose power cores come first, the one farthest from home
// before the others. Mobs follow in the order of the targeting mode.

#include "engine/allocator/kzcontainers.h"
#include "game/core/descriptions/towercontrollerdescription.h"

#include <span>

class KZGameObject3D;

// Reads each candidate's figures once. The best one is nearly always accepted, so the list is never sorted.
class TargetRanking {
public:
    // The lists hold nothing but mobs and power cores. Dead mobs, and cores that are not loose, are left out.
    TargetRanking(std::span<KZGameObject3D* const> mobs, std::span<KZGameObject3D* const> cores,
                  TargetingMode mode);

    // Removes and returns the best remaining candidate, or null. Of equal ones it takes the first.
    KZGameObject3D* TakeBest();

private:
    struct Entry {
        f32 mKeys[3]; // Smaller is better, and an earlier key counts more.
        KZGameObject3D* mTarget;
    };

    KZArray<Entry> mEntries;
};
