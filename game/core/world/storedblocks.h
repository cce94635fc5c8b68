#pragma once

// Lists of blocks in files that may come from other players: levels, checkpoints and the editor's brushes. The
// code is in gameworldfile.cpp.

#include "engine/allocator/kzcontainers.h"
#include "engine/utilities/kzsafeptr.h"

class Block;
class KZSerializeContext;
class KZStream;

// Such a file holds blocks, roads and records, but no towers, mobs or other objects of a running game.
bool MayBeStoredWithBlocks(u32 typeHash);
// Returns why a reader would refuse the blocks, or null.
const char* FindFaultInBlocks(const KZArray<KZSafePtr<Block>>& blocks);
// Reads a list of new blocks. After a failure, which is logged, the list is empty and nothing stays behind.
bool ReadBlocks(KZSerializeContext* context, KZStream* stream, KZArray<KZSafePtr<Block>>* blocks);
