#pragma once

// The items that the two players of a match have chosen. Each copy tells the other through the lobby's data.

#include "engine/allocator/kzcontainers.h"

void PublishChosenItems();
// Returns only what the other player's loadout can hold: one item for each type of tower, if the mode allows it.
KZArray<u32> GetRivalsItems();
