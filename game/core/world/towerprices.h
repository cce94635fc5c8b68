#pragma once

// What towers cost and what selling them returns. The world charges these prices, and the panels show them.

#include "engine/utilities/kztypes.h"

class BuildableBlock;
struct TowerDescription;

// The sum of the prices of all levels up to this one. It is 0 for null.
f32 GetTotalPrice(const TowerDescription* description);

// What the player gets for the tower or boost tower on the pad. `sellAll` includes the boost tower under a tower.
f32 GetRefund(const BuildableBlock& pad, bool sellAll);
