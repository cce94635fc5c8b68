#pragma once

// The geometry of the heat map: quads of about a voxel that lie just above everything that mobs walk on.

#include "engine/graphics/kztechniquedrawable.h"

#include <array>

class Block;
class PathGraph;
class RoadEdge;

class HeatMapSurface {
public:
    // The near left, near right, far left and far right corner, as indices of points.
    using Quad = std::array<u32, 4>;

    // Adds the floor and the roads from which the graph has a route. What is there already is left out.
    void AddGraph(const PathGraph& graph);

    // Quads share their points, so that the damage at each is computed once.
    const KZArray<KZVector3>& GetPoints() const { return mPoints; }
    const KZArray<Quad>& GetQuads() const { return mQuads; }

private:
    void AddStraightRoadPiece(const Block& block);
    void AddCurvedRoadPiece(RoadEdge& edge);
    u32 FindOrAddRoadVertex(const KZVector3& position);

    KZArray<KZVector3> mPoints;
    KZArray<Quad> mQuads;
    KZMap<KZVector3Int<i64>, u32> mPointIndices; // by position, rounded to a tenth
    KZHashSet<RuntimeHandle> mPieces;            // the blocks and edges that have been added
};

// A surface with a damage value at each point, ready to draw. Each quad samples a cell of two by two texels that
// hold its corners, which blends them more smoothly than two triangles would. It never changes.
struct HeatMapSnapshot {
    static constexpr u32 cTextureSize = 256;

    struct Vertex {
        KZPackedVector3 mPosition;
        f32 mUV[2];
    };

    HeatMapSnapshot(const HeatMapSurface& surface, std::span<const f32> damages);

    KZTriangleMesh<Vertex, u32> mMesh;
    KZArray<u8> mTexels;               // 255 is the highest damage on the map
    mutable KZRef<KZTexture> mTexture; // the render thread creates it
};
