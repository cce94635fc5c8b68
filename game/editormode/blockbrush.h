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
    // For the spawn blocks of the next stamp, in order. Blocks that were cut out keep their names this way.
    KZArray<KZString> mSpawnNames;

private:
    BlockList mBlocks;
    KZSafePtr<Block> mAnchor;
};

// Returns a new block of the type, with the original's place and properties. Returns null for an unknown type.
Block* CopyBlock(const Block& original, u32 blockId);
// Returns new blocks in the order of the originals. Roads between the originals are copied as well.
BlockList CopyBlocks(const BlockList& originals);
KZArray<u32> GetEditorIndices(const BlockList& blocks);
// A block's own record has its forward axis but not its roll about that axis, so the undo history adds this.
bool SerializeRolls(KZSerializeContext* context, KZStream* stream, bool isWriting, const BlockList& blocks);
// A road block takes its edges along.
void SetBlockVisible(Block* block, bool visible);
// Quarter turns are exact, so that a block stays on the grid however often it is turned.
KZMatrix44 GetRotation(const KZVector3& axis, f32 degrees);
// Turns the block, and swings its position about the centre.
void RotateBlock(Block* block, const KZMatrix44& rotation, const KZVector3& centre);
