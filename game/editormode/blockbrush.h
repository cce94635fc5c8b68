#pragma once

// The blocks that follow the editor's cursor. Their anchor is the one under it. Normally the brush owns its blocks,
// which are not in the world, and a click stamps copies of them. While the user carries a selection, the brush only
// borrows blocks of the world. Everything here belongs to the Update job.

#include "engine/fileio/kzfilename.h"
#include "engine/math/kzcolor.h"
#include "engine/math/kzmatrix44.h"
#include "engine/utilities/kzsafeptr.h"

class Block;
class KZSerializeContext;
class KZStream;
class RoadBlock;

using BlockList = KZArray<KZSafePtr<Block>>;

class BlockBrush {
public:
    // Deletes the blocks. Release hands them back instead.
    void Clear();
    BlockList Release();

    // Clears the brush first. The anchor is one of the blocks, or null when there are none.
    void SetBlocks(BlockList blocks, Block* anchor);
    bool Holds(const Block* block) const;
    void CycleAnchor();
    Block* GetAnchor() const;
    const BlockList& GetBlocks() const { return mBlocks; }

    void SetVisible(bool visible);
    // Snaps the target to the grid step, and moves all blocks so that the anchor is there. They stay where they
    // are if one would leave the map.
    void MoveTo(const KZVector3& target, i32 step, bool keepZ);
    // Turns the blocks about the anchor.
    void Rotate(const KZMatrix44& rotation);
    // Updates and draws blocks that are not in the world.
    void Submit(f32 deltaTime);

    bool Save(const KZFileName& path);
    // A file that is missing or damaged leaves the brush empty.
    bool Load(const KZFileName& path);

    KZColor mColor{0.8f, 0.8f, 0.8f, 1.0f};
    // The names for the spawn blocks of the next stamp, in order. This is how blocks that were cut keep their names.
    KZArray<KZString> mSpawnNames;
    // The road point that was stamped last, which the next one can join. Other blocks begin another road.
    KZSafePtr<RoadBlock> mLastRoad;

private:
    BlockList mBlocks;
    KZSafePtr<Block> mAnchor;
};

// Returns a new block of the type, with the original's place and properties. Returns null for an unknown type.
Block* CopyBlock(const Block& original, u32 blockId);
// Returns new blocks in the order of the originals. Roads between the originals are copied as well.
BlockList CopyBlocks(const BlockList& originals);
KZArray<u32> GetEditorIndices(const BlockList& blocks);
// Also shows or hides the edges of a road block.
void SetBlockVisible(Block* block, bool visible);
// Quarter turns are exact, so repeated turns keep a block on the grid.
KZMatrix44 GetRotation(const KZVector3& axis, f32 degrees);
// Turns the block and its position about the centre.
void RotateBlock(Block* block, const KZMatrix44& rotation, const KZVector3& centre);
// Turns the block's forward axis. The block does not lean to the side, because a level stores no roll about that
// axis. For the same reason it does not become vertical.
void TiltBlock(Block* block, const KZMatrix44& rotation);
