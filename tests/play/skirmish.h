#pragma once

// Fills a running mission with a little of everything within seconds: towers, a boost tower with an aura, a sale,
// and mobs that walk, fight, die and take cores. It works on any level.

#include "tests/play/gamedriver.h"

GameScript StartSkirmish(u32 playerId);
// Fires the special weapon whether it is ready or not, and destroys all mobs.
GameScript FinishSkirmish(u32 playerId);
