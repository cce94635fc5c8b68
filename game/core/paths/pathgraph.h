#pragma once

// A named graph over the level, with the cheapest route from every node to one destination.
//     const PathGraph* graph = gPathSystem->GetPathGraph(housingName);
//     const PathNode* node = graph->GetClosestNode(position, true);
//     const PathNode* next = node ? node->GetNextNode(true) : nullptr;
// Only the Update job changes a graph. The const functions are thread-safe while it does not.

#include "engine/utilities/kzstring.h"
#include "game/core/paths/pathnode.h"

#include <memory>

class PathGraph : public KZSerializable {
public:
    static constexpr f32 cNearEnough = 35.0f;

    const KZString& GetName() const { return mName; }
    void SetName(const KZString& name) { mName = name; }
    const KZArray<std::unique_ptr<PathNode>>& GetNodes() const { return mNodes; }
    PathNode* GetDestinationNode() const { return mDestination; }
    // Changes whenever the routes do. No two graphs ever have the same revision, and it is never 0.
    u32 GetRevision() const { return mRevision; }

    // Returns the nearest node however far away it is. Ties go to the first in the list. A search that finds nothing
    // within nearEnough looks at every node. With needRoute, the destination and nodes without a route do not count.
    PathNode* GetClosestNode(const KZVector3& position, bool needRoute, f32 nearEnough = cNearEnough) const;
    // The same, but null when no node lies within the radius.
    PathNode* GetClosestNodeWithin(const KZVector3& position, f32 radius, bool needRoute = false) const;

    // The waypoints from the node nearest to start up to the destination. Returns false and leaves the list
    // alone when the graph has no destination.
    bool GetPathPositions(const KZVector3& start, KZArray<KZVector3>* positions, bool useShortcuts) const;

    // Routes.

    // Calculates the routes when the destination changes. Returns false for null and for another graph's node.
    bool SetDestinationNode(PathNode* node);
    // Takes effect at the next calculation. A cost never falls below 0.
    void AddCost(PathNode* node, f32 amount);
    // Unless silent, posts PathCostUpdated. Does nothing without a destination.
    void CalculatePaths(bool silent);
    void PostCostUpdated() const;

    // Building.

    PathNode* AddNode(const KZVector3& position, PathNodeKind kind = PathNodeKind::Walkable);
    // Ignores null nodes.
    void AddEdge(PathNode* a, PathNode* b, bool oneWay);
    // Joins the nodes that are closest to the two positions.
    void ConnectPositions(const KZVector3& a, const KZVector3& b, bool oneWay);
    // Replaces all edges by two-way edges between nodes that are at most a voxel apart.
    void ConnectNeighbours();
    void RemoveUnreachableNodes();
    // Copies nodes, edges, costs and the destination, but no routes.
    void CopyFrom(const KZString& name, const PathGraph& source);
    void Clear();

private:
    static u32 NextRevision();

    void AddNodeToGrid(PathNode* node);
    template <class Visitor>
    void ForEachNodeNear(const KZVector3& position, f32 radius, Visitor&& visit) const;

    KZString mName;
    KZArray<std::unique_ptr<PathNode>> mNodes;
    KZDeque<PathEdge> mEdges; // Those of removed nodes stay here, without ends.
    PathNode* mDestination = nullptr;
    KZHashMap<u64, PathNode*> mGrid; // the head of each cell's list of nodes
    u32 mRevision = NextRevision();

    KZ_CLASS(PathGraph, KZSerializable)
};
