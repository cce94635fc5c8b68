#pragma once

// In a mission on a duplicated level, the mobs that one player kills, and perhaps those that escape, are sent over
// to the other player's copy. The authority calls these; each posts a new MobSpawn.

#include "engine/core/kzruntimehandle.h"

class GameWorld;

void RespawnExitedMob(RuntimeHandle mob, RuntimeHandle sender);
void RespawnKilledMob(RuntimeHandle mob, GameWorld* world, RuntimeHandle sender);
