#pragma once

// Turns what a player wants to do with a pad into a request message for the authority. A request names the pad by
// its build position, because handles differ between machines. Nothing is posted for a null pad.

#include "engine/core/kzruntimehandle.h"
#include "engine/utilities/kzstring.h"

class BuildableBlock;

struct TowerRequest {
    RuntimeHandle mSender;
    u32 mPlayerId;
    BuildableBlock* mPad;

    // Only for a free pad of the player's, and not while the previewed pad would block the mobs' route. Returns the text that
    // says what stands against it, or null once the authority has been asked, which also looks at the player's resources.
    const char* Spawn(const KZString& towerName, u16 level) const;
    void Upgrade(const KZString& towerName, u16 level) const;
    void Sell(bool sellAll) const;
    // The pad is the one on top of the boost tower.
    void SelectBoostAura(const KZString& auraName) const;
};
