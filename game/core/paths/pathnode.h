#pragma once

// The nodes and edges of a path graph. The graph owns them: keep a node across frames by safe pointer only.
// Any number of threads may read them while nobody changes the graph.

#include "engine/allocator/kzcontainers.h"
#include "engine/fileio/kzserializable.h"
#include "engine/math/kzvector.h"

#include <atomic>
#include <memory>
#include <span>

class Block;
class PathNode;

enum class PathNodeKind : u32 {
    Walkable,    // a corner that four walkable voxels share
    RoadEnd,     // the first or last block of a road
    Road,        // a point along a road
    HousingRing, // on the one-way ring around a housing
    CorePickup,  // a corner of that ring
};

// An edge that only node B lists is one-way: routes lead from A to B over it, and never back.
class PathEdge : public KZSerializable {
public:
    // Does nothing when a node is null.
    void SetNodes(PathNode* a, PathNode* b);

    // Returns null for a node that is not an end of this edge.
    PathNode* GetOtherNode(const PathNode* node) const {
        return node == mNodeA ? mNodeB : node == mNodeB ? mNodeA : nullptr;
    }
    f32 GetLength() const { return mLength; }

private:
    friend class PathGraph;

    f32 mLength = 0.0f;
    bool mIsOneWay = false;
    PathNode* mNodeA = nullptr;
    PathNode* mNodeB = nullptr;

    KZ_CLASS(PathEdge, KZSerializable)
};

class PathNode : public KZSerializable {
public:
    PathNodeKind GetKind() const { return mKind; }
    const KZVector3& GetPosition() const { return mPosition; }
    // The cost of the route from here to the destination. It is 0 at the destination and where no route was
    // ever found.
    f32 GetDistance() const { return mDistance; }
    // The extra cost of a route that passes through this node.
    f32 GetCost() const { return mCost; }

    bool HasRoute() const { return mNextNode; }
    // The next node of the route, or null at the destination and without a route. A shortcut is the farthest
    // node of the route that lies in a straight line over open floor; it is computed on first use.
    PathNode* GetNextNode(bool useShortcut) const;

    const KZArray<PathEdge*>& GetEdges() const { return mEdges; }
    PathEdge* FindEdgeTo(const PathNode* node) const;

    // The blocks that the node was made from. Copies of the node share the list.
    std::span<const KZSafePtr<Block>> GetBlocks() const;
    void AddBlock(Block* block);

private:
    friend class PathGraph;

    enum class SearchState : u8 { Unvisited, Open, Closed };

    void AddEdge(PathEdge* edge);
    void ClearEdges();
    PathNode* ComputeShortcutNode() const;
    bool HasCorridorTo(const PathNode* target) const;

    SearchState mSearchState = SearchState::Unvisited;
    bool mIsBlocked = false; // had a cost when the routes were calculated
    f32 mDistance = 0.0f;
    f32 mCost = 0.0f;
    u32 mSearchOrder = 0; // how many nodes the search had found before this one
    PathNode* mNextNode = nullptr;
    mutable std::atomic<PathNode*> mShortcutNode = nullptr;
    KZArray<PathEdge*> mEdges;

    KZVector3 mPosition;
    PathNodeKind mKind = PathNodeKind::Walkable;
    u32 mIndex = 0; // the index in the graph's node list
    PathNode* mNextInCell = nullptr;
    std::shared_ptr<KZArray<KZSafePtr<Block>>> mBlocks;

    KZ_CLASS(PathNode, KZSerializable)
};
