/*
 * Converts between world positions and grid cells, and keeps a list of blocks for each filled
 * cell. A block reaches the map through its voxel centres: GetVoxelCentres places them in the
 * world, WorldToCell turns each into a cell, and MarkBlock adds or removes the block there.
 * Removal computes the cells afresh from the block's current position, so a block must be unmarked
 * before it moves and marked again afterwards.
 */
#include "game/editormode/voxelcollision.h"

#include "game/core/blocks/block.h"

#include <algorithm>

VoxelCoord WorldToCell(const KZVector3& point) {
    // A plain cast would round towards zero and put both -0.5 and 0.5 voxels in cell 0; the floor
    // gives -1 and 0.
    const auto index = [](f32 position) { return static_cast<i32>(std::floor(position / cVoxelSize)); };
    return {index(point.x), index(point.y), index(point.z)};
}

KZVector3 CellCentre(const VoxelCoord& cell) {
    const auto centre = [](i32 index) { return (static_cast<f32>(index) + 0.5f) * cVoxelSize; };
    return {centre(cell.x), centre(cell.y), centre(cell.z)};
}

KZArray<KZVector3> GetVoxelCentres(const Block& block) {
    KZArray<KZVector3> voxels;
    block.GetVoxelPositions(&voxels);
    for (KZVector3& voxel : voxels)
        voxel = block.GetPosition() + voxel * cVoxelSize;
    return voxels;
}

KZArray<VoxelCoord> GetCells(const Block& block) {
    KZArray<VoxelCoord> cells;
    std::ranges::transform(GetVoxelCentres(block), std::back_inserter(cells), &WorldToCell);
    return cells;
}

bool IsBlockOnGrid(const Block& block) {
    const auto isCentred = [](f32 position) {
        // Rounds the offset from the centre of cell 0 to a whole number, which must then be a
        // multiple of the voxel size. An offset of -0.3 rounds to 0 and passes; 0.7 rounds to 1
        // and fails for a voxel size above 1.
        return std::fmod(std::floor(position - cVoxelSize / 2 + 0.5f), cVoxelSize) == 0.0f;
    };
    const KZVector3& position = block.GetPosition();
    return isCentred(position.x) && isCentred(position.y) && isCentred(position.z);
}

bool IsOnMap(const KZVector3& point) {
    // A comparison with NaN is false, so this form rejects it, while a negated "greater than"
    // would let it through.
    const auto isNear = [](f32 position) { return std::abs(position) <= cMaxBlockCoordinate; };
    return isNear(point.x) && isNear(point.y) && isNear(point.z);
}

void VoxelCollision::MarkVoxel(const VoxelCoord& cell, bool add, const Block* block) {
    if (add) {
        mCells[cell].push_back(block);
        return;
    }
    const auto entry = mCells.find(cell);
    if (!KZ_ASSERT(entry != mCells.end(),
                   "Attempting to mark a collision voxel that was not found in the map"))
        return;
    KZArray<const Block*>& blocks = entry->second;
    if (const auto found = std::ranges::find(blocks, block); found != blocks.end())
        blocks.erase(found);
    // IsCellFree only looks for the key, so an empty list left behind would make the cell count as
    // filled.
    if (blocks.empty())
        mCells.erase(entry);
}

void VoxelCollision::MarkBlock(const Block& block, bool add) {
    for (const VoxelCoord& cell : GetCells(block))
        MarkVoxel(cell, add, &block);
}

KZArray<const Block*> VoxelCollision::GetBlocksAt(const VoxelCoord& cell) const {
    const auto entry = mCells.find(cell);
    return entry == mCells.end() ? KZArray<const Block*>() : entry->second;
}
