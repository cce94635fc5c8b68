#pragma once

// Maps each cell of the editor's grid to the blocks that fill it. Blocks may overlap, so a cell can have several. The
// map does not own the blocks, and the editor must update it when they move.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

#include <unordered_map>

class Block;

using VoxelCoord = KZVector3Int<i32>;

VoxelCoord WorldToCell(const KZVector3& point);
KZVector3 CellCentre(const VoxelCoord& cell);
// These return the centres of the block's voxels in the world, and the cells that contain them.
KZArray<KZVector3> GetVoxelCentres(const Block& block);
KZArray<VoxelCoord> GetCells(const Block& block);
// Returns true if the block is within half a unit of the centre of a cell.
bool IsBlockOnGrid(const Block& block);
// Returns true if a level may have a block there. Returns false for a point that is not a number.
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

    std::unordered_map<VoxelCoord, KZArray<const Block*>, Hash> mCells; // contains no empty list
};
