#pragma once

// One square patch of the terrain. It has three levels of detail, with cells of 1, 2 and 4 samples. Each
// vertex stores its height differences to the two coarser levels. The shader morphs towards the coarser level
// before that takes over, so a patch neither pops nor leaves cracks next to a neighbour of another level. A
// patch is drawn in 4 by 4 blocks, each of which is culled and given its level separately.

#include "engine/allocator/kzcontainers.h"
#include "engine/graphics/device/kzgraphicsbuffer.h"
#include "engine/graphics/kzmeshbase.h"

#include <array>

class Heightmap;
struct TerrainSettings;

class TerrainMesh : public KZMeshBase {
public:
    static constexpr i32 cCells = 128; // cells per side
    static constexpr i32 cBlockCells = 32;
    static constexpr u32 cNumBlocks = 16;
    static constexpr i32 cCoarsestLevel = 3;
    static constexpr u32 cLevelBits = 2;

    struct Vertex {
        f32 mU, mV;
        f32 mHeight;
        f32 mMorphToLevel2, mMorphToLevel3;
        u32 mNormal, mCoarseNormal; // x and y with 16 bits each
    };
    struct IndexRange {
        u32 mFirst, mCount;
    };

    struct Corner {
        i32 mX, mY; // in cells
    };

    // Returns where each block begins, in the order in which a level's indices visit the blocks.
    static std::array<Corner, cNumBlocks> GetBlocks();
    // Builds the indices of all three levels, which all patches share.
    static KZArray<u16> BuildIndices();
    static IndexRange GetIndexRange(i32 level);

    // Needs no device and may run in parallel with other patches. The start coordinates are those of the
    // patch's first sample.
    void BuildVertices(const Heightmap& heightmap, i32 startX, i32 startY, const TerrainSettings& settings);
    // The array is empty once the patch has been drawn.
    const KZArray<Vertex>& GetVertices() const { return mVertices; }
    // The distance is that of the nearest camera from the block's bounding sphere.
    i32 SelectLevel(f32 distance, const TerrainSettings& settings) const;

    // Call this on the render thread, inside an effect's pass and with the shared indices bound. `levels` has
    // cLevelBits bits for each block, starting with the lowest. Blocks of level 0 are skipped.
    void Draw(KZGraphicsDeviceContext* context, u32 levels);

private:
    void LimitLevel(const TerrainSettings& settings);

    KZArray<Vertex> mVertices;
    KZRef<KZGraphicsBuffer> mVertexBuffer;
    i32 mMaxLevel = cCoarsestLevel;

    KZ_CLASS(TerrainMesh, KZMeshBase)
};
