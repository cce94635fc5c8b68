#pragma once

// Finds mistakes that make a level unplayable although each of its lines is valid: blocks in the same place, a block
// in the way of a road, spawn points of one name, and an entry from which mobs cannot reach a housing and then an
// exit.

#include "host/types.h"

#include <string>
#include <vector>

class GameWorld;

// Returns the mistakes as "FILE:LINE: TEXT". The lines are those of the blocks, in their order; without them, blocks
// are named by their numbers. An exit that drifters cannot reach is only worth a warning. It moves, renames and
// duplicates blocks, and uses gPathSystem.
std::vector<std::string> CheckLevel(const std::string& fileName, GameWorld* world,
                                    const std::vector<u32>& blockLines, std::vector<std::string>* warnings);
