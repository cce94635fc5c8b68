#include "game/core/paths/heatmapsurface.h"

#include "game/core/paths/pathgraph.h"
#include "game/core/roads/roadblock.h"
#include "game/core/roads/roadedge.h"

#include <algorithm>

namespace {

constexpr f32 cSurfaceHeight = 3.0f;

u32 CountCells(f32 length) {
    return length > 0.0f ? static_cast<u32>(length / cVoxelSize + 0.5f) : 0;
}

} // namespace

void HeatMapSurface::AddGraph(const PathGraph& graph) {
    for (const auto& node : graph.GetNodes()) {
        if (!node->HasRoute())
            continue;
        for (Block* block : node->GetBlocks()) {
            auto* road = dynamic_cast<RoadBlock*>(block);
            if (road && node->GetKind() == PathNodeKind::RoadEnd) {
                for (RoadEdge* edge : road->GetEdgesAwayFrom(nullptr))
                    AddCurvedRoadPiece(*edge);
                // Otherwise the road covers the block.
            } else if (block && (!road || road->GetRoadEdges().empty())) {
                AddStraightRoadPiece(*block);
            }
        }
    }
}

void HeatMapSurface::AddStraightRoadPiece(const Block& block) {
    if (!mPieces.insert(block.GetHandle()).second)
        return;
    const KZBoundingBox bounds = block.GetVoxelBounds();
    const auto getCorner = [&](u32 column, u32 row) {
        return FindOrAddRoadVertex({bounds.mMin.x + static_cast<f32>(column) * cVoxelSize,
                                    bounds.mMin.y + static_cast<f32>(row) * cVoxelSize,
                                    bounds.mMax.z - cVoxelSize + cSurfaceHeight});
    };
    for (u32 row = 0; row < CountCells(bounds.mMax.y - bounds.mMin.y); ++row) {
        for (u32 column = 0; column < CountCells(bounds.mMax.x - bounds.mMin.x); ++column)
            mQuads.push_back({getCorner(column, row), getCorner(column + 1, row), getCorner(column, row + 1),
                              getCorner(column + 1, row + 1)});
    }
}

void HeatMapSurface::AddCurvedRoadPiece(RoadEdge& edge) {
    if (!mPieces.insert(edge.GetHandle()).second)
        return;
    edge.UpdatePath(); // the road may not have been built yet, or may have moved since
    const u32 numRows = CountCells(edge.GetLength());
    const auto getCorner = [&](u32 column, u32 row) {
        const RoadFrame frame =
            edge.EvaluatePath(edge.GetLength() * static_cast<f32>(row) / static_cast<f32>(numRows));
        return FindOrAddRoadVertex(frame.mPosition +
                                   frame.mSide * (static_cast<f32>(column) * cVoxelSize - cRoadWidth / 2) +
                                   KZVector3(0.0f, 0.0f, cSurfaceHeight));
    };
    for (u32 row = 0; row < numRows; ++row) {
        for (u32 column = 0; column < CountCells(cRoadWidth); ++column)
            mQuads.push_back({getCorner(column, row), getCorner(column + 1, row), getCorner(column, row + 1),
                              getCorner(column + 1, row + 1)});
    }
}

u32 HeatMapSurface::FindOrAddRoadVertex(const KZVector3& position) {
    const auto round = [](f32 coordinate) { return i64{std::llround(coordinate * 10)}; };
    const auto [entry, isNew] = mPointIndices.try_emplace(
        {round(position.x), round(position.y), round(position.z)}, static_cast<u32>(mPoints.size()));
    if (isNew)
        mPoints.push_back(position);
    return entry->second;
}

HeatMapSnapshot::HeatMapSnapshot(const HeatMapSurface& surface, std::span<const f32> damages)
    : mTexels(cTextureSize * cTextureSize) {
    constexpr u32 cCellsPerRow = cTextureSize / 2;
    constexpr u32 cMaxCells = cCellsPerRow * cCellsPerRow;
    using Corners = std::array<u8, 4>;

    KZHashMap<u32, u32> cells;
    const auto addCell = [&](const Corners& corners) {
        const auto cell = static_cast<u32>(cells.size());
        for (u32 i = 0; i < 4; ++i)
            mTexels[(cell / cCellsPerRow * 2 + i / 2) * cTextureSize + cell % cCellsPerRow * 2 + i % 2] =
                corners[i];
        return cells[std::bit_cast<u32>(corners)] = cell;
    };
    // The first cells are flat, one for each value. A quad falls back on them when the texture is full.
    for (u32 value = 0; value <= 255; ++value)
        addCell(std::bit_cast<Corners>(value * 0x01010101u));

    const f32 highest = damages.empty() ? 0.0f : std::ranges::max(damages);
    const f32 scale = highest > 0.0f ? 255 / highest : 0.0f;
    for (const HeatMapSurface::Quad& quad : surface.GetQuads()) {
        Corners corners;
        for (u32 i = 0; i < 4; ++i)
            corners[i] = static_cast<u8>(std::max(damages[quad[i]], 0.0f) * scale + 0.5f);
        const auto known = cells.find(std::bit_cast<u32>(corners));
        const u32 cell = known != cells.end()       ? known->second
                         : cells.size() < cMaxCells ? addCell(corners)
                                                    : (corners[0] + corners[1] + corners[2] + corners[3]) / 4;

        const auto first = static_cast<u32>(mMesh.mVertices.size());
        const auto toCoordinate = [](u32 texel) { return (static_cast<f32>(texel) + 0.5f) / cTextureSize; };
        for (u32 i = 0; i < 4; ++i)
            mMesh.mVertices.push_back({surface.GetPoints()[quad[i]],
                                       {toCoordinate(cell % cCellsPerRow * 2 + i % 2),
                                        toCoordinate(cell / cCellsPerRow * 2 + i / 2)}});
        for (const u32 corner : {0, 1, 3, 0, 3, 2})
            mMesh.mIndices.push_back(first + corner);
    }
}
