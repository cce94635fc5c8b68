/*
 * Checks how PathGraph joins nodes, finds routes and shortcuts, and picks the node closest to a
 * point. On random lattices it must agree node by node with a plain search that works on indices.
 * Nodes are added to both in the same order, so an index means the same node in each. A small
 * graph made by hand covers one-way edges, missing routes and the removal of nodes.
 */
#include "engine/math/kzrandom.h"
#include "engine/math/kzrays.h"
#include "game/core/paths/pathgraph.h"
#include "tests/engine/world.h"

#include <algorithm>
#include <numeric>
#include <thread>

namespace {

using Graphs = World;

// The same rules with plain lists and no speed-ups, to compare with.
struct SlowGraph {
    struct Node {
        KZVector3 position;
        // The distance leads from this node to the destination and includes the costs of the nodes
        // after it, but not its own.
        f32 cost = 0, distance = 0;
        // Index of the next node on the route. It stays -1 for the destination and for nodes
        // without a route.
        int next = -1;
        std::vector<int> neighbours = {};
    };
    std::vector<Node> nodes;

    f32 GetLength(int a, int b) const { return (nodes[a].position - nodes[b].position).Length(); }

    // Takes one node at a time and joins it to those still in the two lists. It has left its list
    // by then, so each pair is looked at once. Nodes reached from it move to the open list and are
    // taken before other pending ones, which sets the order of edges.
    void ConnectNeighbours() {
        std::vector<int> pending(nodes.size()), open;
        std::iota(pending.begin(), pending.end(), 0);
        while (!pending.empty() || !open.empty()) {
            std::vector<int>& source = open.empty() ? pending : open;
            const int current = source.front();
            source.erase(source.begin());
            const auto join = [&](int other) {
                // Lattice neighbours are 30 apart and get joined. Diagonal ones are about 42 apart
                // and do not.
                if (GetLength(current, other) >= 31)
                    return false;
                nodes[other].neighbours.push_back(current);
                nodes[current].neighbours.push_back(other);
                return true;
            };
            std::ranges::for_each(open, join);
            // The list is emptied before the loop, because nodes that are too far away go back
            // into it.
            for (const int other : std::exchange(pending, {}))
                (join(other) ? open : pending).push_back(other);
        }
    }

    void CalculatePaths(int destination) {
        // A cost left on the destination would be added to every route.
        nodes[destination].cost = 0;
        std::vector<int> open = {destination};
        while (!open.empty()) {
            // Among equal distances this finds the node that was opened first.
            const auto nearest =
                std::ranges::min_element(open, {}, [&](int node) { return nodes[node].distance; });
            const int current = *nearest;
            open.erase(nearest);
            for (const int other : nodes[current].neighbours) {
                // The cost of a node counts when the route passes through it. Two steps of 30 with
                // a node of cost 1e6 between them give 1000060.
                const f32 distance =
                    GetLength(current, other) + nodes[current].distance + nodes[current].cost;
                const bool isNew = other != destination && nodes[other].next < 0;
                if (isNew)
                    open.push_back(other);
                // Only a shorter way replaces an earlier one, so the first of several equal routes
                // stays. Nodes that have left the open list keep their route.
                if (isNew || (std::ranges::count(open, other) && distance < nodes[other].distance)) {
                    nodes[other].distance = distance;
                    nodes[other].next = current;
                }
            }
        }
    }

    // Walks along the route and keeps the farthest node that a straight line from the start
    // reaches over free, connected nodes. Without one it returns the next node, even if that has a
    // cost, and -1 if there is no route.
    int GetShortcut(int start) const {
        int shortcut = nodes[start].next;
        for (int target = shortcut; target >= 0; target = nodes[target].next) {
            std::vector<int> reached = {start};
            // The list grows during the loop, so this goes by index; iterators would become
            // invalid.
            for (size_t i = 0; i < reached.size(); ++i) {
                for (const int other : nodes[reached[i]].neighbours) {
                    // Each node covers a flat square of 30 by 30 units, which the line must touch.
                    const KZVector3 center = nodes[other].position, half(15, 15, 0);
                    KZCollisionHit hit;
                    if (nodes[other].cost == 0 && !std::ranges::count(reached, other) &&
                        TestSegmentAgainstBoxBounds(nodes[start].position, nodes[target].position,
                                                    {center - half, center + half}, &hit))
                        reached.push_back(other);
                }
            }
            // The walk goes on after a target that cannot be reached, since a later one on the
            // route may be.
            if (std::ranges::count(reached, target))
                shortcut = target;
        }
        return shortcut;
    }
};

// Among equally long routes, which a lattice is full of, the order of edges and of the search decides.
TEST_F(Graphs, GiveTheRoutesAndShortcutsOfAPlainSearch) {
    for (u32 seed = 1; seed <= 6; ++seed) {
        SCOPED_TRACE(seed);
        KZMersenneTwister random(seed);
        SlowGraph slow;
        PathGraph original;
        for (int x = -7; x < 7; ++x) {
            for (int y = -7; y < 7; ++y) {
                // The lattice gets more holes with each seed: the threshold goes from 0.04 to
                // 0.24.
                if (random.NextReal() < 0.04 * seed)
                    continue;
                // Half of the lattices lie far from the origin.
                const KZVector3 position(30.0f * x + (seed % 2) * 9000, 30.0f * y, 0);
                slow.nodes.push_back({position, random.NextReal() < 0.1 ? 1e6f : 0.0f});
                original.AddCost(original.AddNode(position), slow.nodes.back().cost);
            }
        }
        slow.ConnectNeighbours();
        original.ConnectNeighbours();
        const int destination = static_cast<int>(slow.nodes.size() / 2);
        slow.CalculatePaths(destination);
        PathGraph graph;
        graph.CopyFrom("copy", original);
        // A copy has nodes of its own, so one that belongs to the original is refused.
        ASSERT_FALSE(graph.SetDestinationNode(original.GetNodes()[destination].get()));
        ASSERT_TRUE(graph.SetDestinationNode(graph.GetNodes()[destination].get()));

        const auto getNode = [&](int index) { return index < 0 ? nullptr : graph.GetNodes()[index].get(); };
        // Towers ask for shortcuts from several threads.
        const std::jthread reader([&] {
            // Runs while the loop below asks the same nodes. The thread is joined at the end of
            // each round, before the graph is destroyed.
            for (const auto& node : graph.GetNodes())
                node->GetNextNode(true);
        });
        for (int i = 0; i < std::ssize(slow.nodes); ++i) {
            ASSERT_EQ(getNode(i)->GetNextNode(false), getNode(slow.nodes[i].next)) << i;
            ASSERT_EQ(getNode(i)->GetDistance(), slow.nodes[i].distance) << i;
            ASSERT_EQ(getNode(i)->GetNextNode(true), getNode(slow.GetShortcut(i))) << i;
        }
    }
}

TEST_F(Graphs, FollowOneWayEdgesAndForgetUnreachableNodes) {
    PathGraph graph;
    PathNode* before = graph.AddNode({-100, 0, 0});
    PathNode* destination = graph.AddNode({0, 0, 0});
    // Its only edge leads to it, so it has no route to the destination.
    const KZSafePtr<PathNode> behind = graph.AddNode({100, 0, 0});
    graph.AddEdge(before, destination, true);
    graph.AddEdge(destination, behind, true);
    KZArray<KZVector3> waypoints;
    EXPECT_FALSE(graph.GetPathPositions({}, &waypoints, false));
    graph.SetDestinationNode(destination);

    // At -50 two nodes are equally close and the one added first wins. When a route is needed, the
    // destination does not count either, so 0 and 90 both give the node before it. At 1e12 a float
    // cannot tell the distances apart, and the first node wins again.
    const struct {
        f32 x;
        bool needRoute;
        PathNode* closest;
    } cases[] = {{-50, false, before}, {-49, false, destination}, {0, true, before},
                 {90, false, behind},  {90, true, before},        {1e12f, false, before}};
    for (const auto& test : cases)
        EXPECT_EQ(graph.GetClosestNode({test.x, 0, 0}, test.needRoute), test.closest) << test.x;
    // No comparison with NAN is true, so no node is the closest.
    EXPECT_EQ(graph.GetClosestNode({NAN, 0, 0}, false), nullptr);
    ASSERT_TRUE(graph.GetPathPositions({90, 0, 0}, &waypoints, true));
    // The start has no route, but still gets its closest node and then the destination.
    EXPECT_EQ(waypoints, (KZArray<KZVector3>{{100, 0, 0}, {0, 0, 0}}));

    const u32 revision = graph.GetRevision();
    graph.RemoveUnreachableNodes();
    EXPECT_FALSE(behind);
    EXPECT_NE(graph.GetRevision(), revision);
    EXPECT_EQ(graph.GetClosestNode({90, 0, 0}, false), destination);
    // The destination had an edge to the removed node, which the new search must not follow.
    graph.CalculatePaths(true);
    EXPECT_EQ(before->GetNextNode(true), destination);
}

} // namespace
