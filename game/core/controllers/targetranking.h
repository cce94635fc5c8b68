#pragma once

// The order in which a weapon prefers its candidates. Loose power cores come first, the one farthest from home
// before the others. Mobs follow in the order of the targeting mode.

#include "engine/allocator/kzcontainers.h"
#include "game/core/descriptions/towercontrollerdescription.h"

class KZGameObject3D;

// Reads each candidate's figures once. The best one is nearly always accepted, so the list is never sorted.
class TargetRanking {
public:
    // Leaves out dead mobs and cores that are not loose.
    TargetRanking(const KZArray<KZGameObject3D*>& candidates, TargetingMode mode);

    // Removes and returns the best remaining candidate, or null. Of equal ones it takes the first.
    KZGameObject3D* TakeBest();

private:
    struct Entry {
        f32 mKeys[3]; // Smaller is better, and an earlier key counts more.
        KZGameObject3D* mTarget;
    };

    KZArray<Entry> mEntries;
};
