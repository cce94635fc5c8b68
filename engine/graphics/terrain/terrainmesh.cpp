#include "engine/graphics/terrain/terrainmesh.h"

#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/graphics/device/kzgraphicsdevicecontext.h"
#include "engine/terrainwrapper/heightmap.h"
#include "engine/terrainwrapper/terrainsettings.h"

namespace {

constexpr i32 cVerticesPerSide = TerrainMesh::cCells + 1;

// Every diagonal points at the middle of the next coarser cell. A level's triangles then subdivide those of the
// coarser one, and can take exactly its shape. With the opposite choice, diagonals would cross and cliffs would pop.
bool HasRisingDiagonal(i32 x, i32 y, i32 step) {
    return ((x ^ y) & step) == 0;
}

// Interpolates a sample's value on the triangles of the level whose cells have this step.
template <class Sample>
auto InterpolateCoarse(i32 x, i32 y, i32 step, Sample&& sample) {
    const i32 left = x & -step, front = y & -step;
    const f32 u = static_cast<f32>(x - left) / static_cast<f32>(step);
    const f32 v = static_cast<f32>(y - front) / static_cast<f32>(step);
    const auto corner = [&](i32 right, i32 back) { return sample(left + right * step, front + back * step); };
    if (HasRisingDiagonal(left, front, step)) {
        return u < v ? corner(0, 0) * (1 - v) + corner(0, 1) * (v - u) + corner(1, 1) * u
                     : corner(0, 0) * (1 - u) + corner(1, 0) * (u - v) + corner(1, 1) * v;
    }
    return u + v >= 1 ? corner(1, 1) * (u + v - 1) + corner(0, 1) * (1 - u) + corner(1, 0) * (1 - v)
                      : corner(0, 0) * (1 - u - v) + corner(1, 0) * u + corner(0, 1) * v;
}

f32 GetCoarseHeight(const Heightmap& heightmap, i32 x, i32 y, i32 step) {
    return InterpolateCoarse(x, y, step,
                             [&](i32 column, i32 row) { return heightmap.GetSample(column, row); });
}

KZVector3 GetCoarseNormal(const Heightmap& heightmap, i32 x, i32 y, i32 step) {
    const auto sample = [&](i32 column, i32 row) { return heightmap.ComputeNormal(column, row, step); };
    return InterpolateCoarse(x, y, step, sample).GetNormalized();
}

// Packs a normal as a colour. Red and green hold the integer and fractional parts of x, and blue and alpha
// those of y.
u32 PackNormal(const KZVector3& normal) {
    const auto split = [](f32 component) {
        const f32 scaled = (component + 1) * 0.5f * 255;
        const f32 whole = std::floor(scaled);
        return std::pair(static_cast<u32>(whole), static_cast<u32>((scaled - whole) * 255 + 0.5f));
    };
    const auto [red, green] = split(normal.x);
    const auto [blue, alpha] = split(normal.y);
    return alpha << 24 | red << 16 | green << 8 | blue;
}

// Walks a square along a Hilbert curve, which keeps consecutive triangles close together for the vertex cache.
template <class Visit>
void WalkCells(u32 walk, i32 x, i32 y, i32 size, i32 step, const Visit& visit) {
    struct Quarter {
        u8 mWalk, mRight, mBack;
    };
    static constexpr Quarter cWalks[4][4] = {
        {{1, 0, 0}, {0, 0, 1}, {0, 1, 1}, {3, 1, 0}},
        {{0, 0, 0}, {1, 1, 0}, {1, 1, 1}, {2, 0, 1}},
        {{3, 1, 1}, {2, 1, 0}, {2, 0, 0}, {1, 0, 1}},
        {{2, 1, 1}, {3, 0, 1}, {3, 0, 0}, {0, 1, 0}},
    };
    if (size == step)
        return visit(x, y);
    const i32 half = size / 2;
    for (const Quarter& quarter : cWalks[walk])
        WalkCells(quarter.mWalk, x + quarter.mRight * half, y + quarter.mBack * half, half, step, visit);
}

void AddCell(KZArray<u16>* indices, i32 x, i32 y, i32 step) {
    const auto at = [&](i32 right, i32 back) {
        return static_cast<u16>(cVerticesPerSide * (y + back * step) + x + right * step);
    };
    if (HasRisingDiagonal(x, y, step))
        indices->insert(indices->end(), {at(0, 1), at(0, 0), at(1, 1), at(0, 0), at(1, 0), at(1, 1)});
    else
        indices->insert(indices->end(), {at(0, 1), at(0, 0), at(1, 0), at(0, 1), at(1, 0), at(1, 1)});
}

} // namespace

std::array<TerrainMesh::Corner, TerrainMesh::cNumBlocks> TerrainMesh::GetBlocks() {
    std::array<Corner, cNumBlocks> blocks;
    Corner* next = blocks.data();
    WalkCells(0, 0, 0, cCells, cBlockCells, [&](i32 x, i32 y) { *next++ = {x, y}; });
    return blocks;
}

KZArray<u16> TerrainMesh::BuildIndices() {
    KZArray<u16> indices;
    for (const i32 step : {1, 2, 4})
        WalkCells(0, 0, 0, cCells, step, [&](i32 x, i32 y) { AddCell(&indices, x, y, step); });
    return indices;
}

TerrainMesh::IndexRange TerrainMesh::GetIndexRange(i32 level) {
    IndexRange range = {0, cCells * cCells * 6};
    for (; level > 1; --level)
        range = {range.mFirst + range.mCount, range.mCount / 4};
    return range;
}

void TerrainMesh::BuildVertices(const Heightmap& heightmap, i32 startX, i32 startY,
                                const TerrainSettings& settings) {
    const i32 size = heightmap.GetSize();
    mVertices.clear();
    mVertices.reserve(cVerticesPerSide * cVerticesPerSide);
    for (i32 row = 0; row < cVerticesPerSide; ++row) {
        for (i32 column = 0; column < cVerticesPerSide; ++column) {
            const i32 x = std::min(startX + column, size - 1), y = std::min(startY + row, size - 1);
            const f32 height = heightmap.GetSample(x, y);
            mVertices.push_back(
                {static_cast<f32>(x) / static_cast<f32>(size), static_cast<f32>(y) / static_cast<f32>(size),
                 height, GetCoarseHeight(heightmap, x, y, 2) - height,
                 GetCoarseHeight(heightmap, x, y, 4) - height, PackNormal(heightmap.ComputeNormal(x, y, 1)),
                 PackNormal(GetCoarseNormal(heightmap, x, y, 4))});
        }
    }
    LimitLevel(settings);
}

// A patch whose shape would change too much stays finer. Its border still morphs, to meet its neighbours.
void TerrainMesh::LimitLevel(const TerrainSettings& settings) {
    const auto exceeds = [this](f32 Vertex::*morph, f32 limit) {
        return std::ranges::any_of(mVertices,
                                   [&](const Vertex& vertex) { return std::abs(vertex.*morph) > limit; });
    };
    mMaxLevel = exceeds(&Vertex::mMorphToLevel2, settings.mMaxHeightDeltaForLOD1)   ? 1
                : exceeds(&Vertex::mMorphToLevel3, settings.mMaxHeightDeltaForLOD2) ? 2
                                                                                    : cCoarsestLevel;
    if (mMaxLevel == cCoarsestLevel)
        return;
    for (i32 row = 1; row < cCells; ++row) {
        for (i32 column = 1; column < cCells; ++column) {
            Vertex& vertex = mVertices[row * cVerticesPerSide + column];
            if (mMaxLevel == 1)
                vertex.mMorphToLevel2 = 0.0f;
            vertex.mMorphToLevel3 = vertex.mMorphToLevel2;
        }
    }
}

i32 TerrainMesh::SelectLevel(f32 distance, const TerrainSettings& settings) const {
    const i32 level = distance < settings.mDistanceForLOD1 ? 1 : distance < settings.mDistanceForLOD2 ? 2 : 3;
    return std::min(level, mMaxLevel);
}

void TerrainMesh::Draw(KZGraphicsDeviceContext* context, u32 levels) {
    if (!mVertexBuffer) {
        const KZArray<Vertex> vertices = std::move(mVertices);
        mVertexBuffer = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
        mVertexBuffer->Initialize(KZGraphicsBufferKind::Vertex,
                                  static_cast<u32>(vertices.size() * sizeof(Vertex)), sizeof(Vertex),
                                  vertices.data(), "TerrainVB");
    }
    context->SetVertexBuffer(mVertexBuffer, 0);
    context->SetPrimitiveType(KZPrimitiveType::TriangleList);
    const auto getLevel = [levels](u32 block) {
        return levels >> block * cLevelBits & ((1 << cLevelBits) - 1);
    };
    for (u32 first = 0, end = 0; first < cNumBlocks; first = end) {
        const u32 level = getLevel(first);
        while (end < cNumBlocks && getLevel(end) == level)
            ++end;
        const IndexRange range = GetIndexRange(static_cast<i32>(level));
        const u32 perBlock = range.mCount / cNumBlocks;
        if (level != 0)
            context->DrawIndexed((end - first) * perBlock, range.mFirst + first * perBlock);
    }
}
