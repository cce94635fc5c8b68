#pragma once

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kzsafeptr.h"

class Block;
class PathGraph;

// Fills an empty graph from the blocks of a level: a lattice over walkable blocks, a chain along each road, and a
// one-way ring around each housing. The graph gets no destination.
void AddBlocksToGraph(PathGraph* graph, const KZArray<KZSafePtr<Block>>& blocks, f32 spacing);
