#pragma once

// One square patch of the terrain. It has three levels of detail, with cells of 1, 2 and 4 samples. Each vertex
// carries its height differences to the two coarser levels. The shader morphs it there before the coarser level
// takes over, so a patch neither pops nor parts from a neighbour of another level.

#include "engine/allocator/kzcontainers.h"
#include "engine/graphics/device/kzgraphicsbuffer.h"
#include "engine/graphics/kzmeshbase.h"

class Heightmap;
struct TerrainSettings;

class TerrainMesh : public KZMeshBase {
public:
    static constexpr i32 cCells = 128; // on each side
    static constexpr i32 cCoarsestLevel = 3;

    struct Vertex {
        f32 mU, mV;
        f32 mHeight;
        f32 mMorphToLevel2, mMorphToLevel3;
        u32 mNormal, mCoarseNormal; // x and y with 16 bits each
    };
    struct IndexRange {
        u32 mFirst, mCount;
    };

    // The indices of all three levels, which all patches share.
    static KZArray<u16> BuildIndices();
    static IndexRange GetIndexRange(i32 level);

    // Needs no device, and may run beside other patches. The start is the patch's first sample.
    void BuildVertices(const Heightmap& heightmap, i32 startX, i32 startY, const TerrainSettings& settings);
    // Empty once the patch has been drawn.
    const KZArray<Vertex>& GetVertices() const { return mVertices; }
    // The distance is that of the nearest camera from the patch's bounding sphere.
    i32 SelectLevel(f32 distance, const TerrainSettings& settings) const;

    // On the render thread, inside an effect's pass and with the shared indices bound.
    void Draw(KZGraphicsDeviceContext* context, i32 level);

private:
    void LimitLevel(const TerrainSettings& settings);

    KZArray<Vertex> mVertices;
    KZRef<KZGraphicsBuffer> mVertexBuffer;
    i32 mMaxLevel = cCoarsestLevel;

    KZ_CLASS(TerrainMesh, KZMeshBase)
};
