#pragma once

// Advances mobs, power cores, towers and all other game objects in the order on which they rely. Update job only.

#include "engine/utilities/kztypes.h"

// Takes one step of game time, which is 0 while the game is paused.
void FixedUpdateSimulation(f32 step);
// Takes the frame's real time. Each system scales it itself where it moves in game time.
void UpdateSimulation(f32 deltaTime);
// Deletes the mobs, cores, towers, shots, auras and network objects. The level stays.
void ClearSimulation();
