#pragma once

// Which blocks fill which cell of the editor's grid. Blocks may overlap, so a cell can list several. The map does
// not own the blocks and does not notice when they move: the editor keeps it up to date.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

#include <unordered_map>

class Block;

using VoxelCoord = KZVector3Int<i32>;

VoxelCoord WorldToCell(const KZVector3& point);
KZVector3 CellCentre(const VoxelCoord& cell);
// Where the centres of the block's voxels are in the world, and the cells that they lie in.
KZArray<KZVector3> GetVoxelCentres(const Block& block);
KZArray<VoxelCoord> GetCells(const Block& block);
// Whether the block stands within half a unit of the centre of a cell.
bool IsBlockOnGrid(const Block& block);
// Whether a level may have a block there. False for a point that is not a number.
bool IsOnMap(const KZVector3& point);

class VoxelCollision {
public:
    void MarkVoxel(const VoxelCoord& cell, bool add, const Block* block);
    void MarkBlock(const Block& block, bool add);
    void Clear() { mCells.clear(); }

    KZArray<const Block*> GetBlocksAt(const VoxelCoord& cell) const;
    bool IsCellFree(const VoxelCoord& cell) const { return !mCells.contains(cell); }

private:
    struct Hash {
        std::size_t operator()(const VoxelCoord& cell) const {
            return static_cast<u32>(cell.x) * 73856093u ^ static_cast<u32>(cell.y) * 19349663u ^
                   static_cast<u32>(cell.z) * 83492791u;
        }
    };

    std::unordered_map<VoxelCoord, KZArray<const Block*>, Hash> mCells; // No list is empty.
};
