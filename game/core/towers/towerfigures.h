#pragma once

// What a tower achieves on its pad: the figures of its description, as they are changed by its own auras, its
// owner's items and the boost tower below. They hold for a tower that stands there and for one that may be built.
// Update job only.

#include "engine/utilities/kzstring.h"

class BuildableBlock;
struct TowerDescription;

struct TowerFigures {
    f32 mDamage = 0.0f; // of a shot, or of a volley, with the fires that it lights
    f32 mShotsPerSecond = 0.0f;
    f32 mMinRange = 1000000.0f, mMaxRange = 0.0f; // A tower without weapons reaches nothing.

    f32 GetDamagePerSecond() const { return mDamage * mShotsPerSecond; }
};

// The pad may be null. A power is the aura that its boost tower would give in place of the chosen one.
TowerFigures GetTowerFigures(const TowerDescription& tower, u32 playerId, const BuildableBlock* pad,
                             const KZString& power = {});
