// Routes over a large floor with towers on it, and how building the graphs grows with the level.

#include "bench/ratio.h"
#include "engine/math/kzrandom.h"
#include "engine/utilities/debug/kzlog.h"
#include "game/core/paths/levelpaths.h"
#include "tests/engine/plainworld.h"
#include "tests/game/core/paths/plainlevel.h"

#include <filesystem>
#include <queue>

namespace {

// The textbook algorithm over lists of neighbours.
struct PlainGraph {
    // The node is an index that serves links, costs, distances and next alike.
    struct Link {
        u32 node;
        f32 length;
    };
    std::vector<std::vector<Link>> links;
    std::vector<f32> costs, distances;
    // The neighbour to go to on the way to the destination; ~0u for the destination itself and for
    // nodes without a route.
    std::vector<u32> next;

    explicit PlainGraph(const PathGraph& graph) {
        std::unordered_map<const PathNode*, u32> indices;
        // The nodes are numbered in a pass of their own, since an edge may lead to a node that
        // comes later. The numbers follow the order of GetNodes, on which the comparison in
        // MeasureRoutes relies.
        for (const auto& node : graph.GetNodes())
            indices.emplace(node.get(), static_cast<u32>(indices.size()));
        for (const auto& node : graph.GetNodes()) {
            costs.push_back(node->GetCost());
            links.emplace_back();
            for (const PathEdge* edge : node->GetEdges())
                links.back().push_back({indices[edge->GetOtherNode(node.get())], edge->GetLength()});
        }
    }

    // Searches outwards from the destination, so one run gives the distance of every node to it.
    void Search(u32 destination) {
        distances.assign(links.size(), cMaxFloat);
        next.assign(links.size(), ~0u);
        std::priority_queue<std::pair<f32, u32>, std::vector<std::pair<f32, u32>>, std::greater<>> open;
        open.emplace(distances[destination] = 0.0f, destination);
        while (!open.empty()) {
            const auto [distance, node] = open.top();
            open.pop();
            // A node is pushed again whenever a shorter way turns up, and its older entries stay
            // in the heap. If it was pushed with 90 and then with 60, the 60 is handled first and
            // the 90 is dropped here.
            if (distance > distances[node])
                continue;
            for (const Link& link : links[node]) {
                // The cost is that of the node walked into, so a route pays for its destination
                // but not for its start. The order of the additions affects rounding, and the
                // final comparison is exact.
                if (const f32 longer = link.length + distance + costs[node]; longer < distances[link.node]) {
                    open.emplace(distances[link.node] = longer, link.node);
                    next[link.node] = node;
                }
            }
        }
    }
};

bool MeasureRoutes() {
    constexpr int cSide = 200;
    PathGraph graph;
    KZMersenneTwister random(1);
    for (int i = 0; i < cSide * cSide; ++i) {
        PathNode* node = graph.AddNode({30.0f * (i / cSide), 30.0f * (i % cSide), 0});
        graph.AddCost(node, random.NextReal() < 0.1 ? PathSystem::cTowerCost : 0.0f);
    }
    graph.ConnectNeighbours();
    // This is 20,100, row 100 and column 100, in the middle of the grid.
    constexpr u32 cDestination = cSide * cSide / 2 + cSide / 2;
    graph.SetDestinationNode(graph.GetNodes()[cDestination].get());
    // The copy takes edges and costs as they are now, so it has to follow ConnectNeighbours and
    // AddCost.
    PlainGraph plain(graph);
    bench::Ratio(
        "routes over 40,000 nodes, to Dijkstra with a heap", 2, [&] { plain.Search(cDestination); },
        [&] { graph.CalculatePaths(true); }, 21);
    return std::ranges::equal(plain.distances, graph.GetNodes(), {}, {},
                              [](const auto& node) { return node->GetDistance(); });
}

void MeasureGrowth() {
    PlainLevel level;
    const auto makeLevel = [&](int side) {
        for (int i = 0; i < side * side; ++i)
            level.AddFloor({60.0f * (i / side), 60.0f * (i % side), 0});
        level.AddSpawn({-60, 0, 0}, "Gate");
        level.AddHousing({60.0f * side + 30, 60, 0}, "Beacon");
        // Handing over the blocks leaves the list empty, so the second level does not contain the
        // first. Sides of 25 and 50 give 625 and 2,500 floor blocks, so work that grows in line
        // with the level would take about 4 times as long.
        return std::exchange(level.mBlocks, {});
    };
    const auto build = [](const KZArray<KZSafePtr<Block>>& blocks) {
        LevelPaths paths;
        paths.CreatePathGraph(blocks);
        paths.CreateEndpointGraphs();
        gPathSystem->DestroyAllGraphs();
        PlainWorld::EndFrame();
    };
    const auto small = makeLevel(25), large = makeLevel(50);
    bench::Ratio(
        "path graphs of a level four times as large", 5, [&] { build(small); }, [&] { build(large); }, 15);
}

} // namespace

int main() {
    gpAllocTopLevel->Start();
    // The array is writable because mkdtemp puts the real name in place of the X's, and remove_all
    // needs that name later.
    char folder[] = "/tmp/benchXXXXXX"; // for the log's file
    std::filesystem::current_path(mkdtemp(folder));
    KZLog::InitializeGlobalLog();
    bool areRoutesRight;
    {
        const PlainWorld world;
        areRoutesRight = MeasureRoutes();
        MeasureGrowth();
    }
    // The world is gone by now, as its block has ended, and the log is shut down before its folder
    // is removed.
    KZLog::ShutdownGlobalLog();
    std::filesystem::remove_all(folder);
    if (!areRoutesRight)
        std::puts("The routes differ from those of the plain search.");
    return areRoutesRight ? 0 : 1;
}
