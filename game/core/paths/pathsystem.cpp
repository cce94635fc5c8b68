/*
 * Keeps a map of named path graphs and recalculates their routes when towers or previewed pads
 * change the cost of nodes. Tower messages end in ApplyTowerCost, which charges the nodes under
 * the tower in each graph and then tells the graphs' listeners. Pads under the players' pointers
 * go through SetPreviewBlock to UpdateQueryGraphs, which tries a tower on each pad and records
 * whether a spawn point loses its free route. The two paths meet in mArePreviewsStale: changes to
 * graphs or costs set it, and the next SetPreviewBlock then recalculates even for an unchanged
 * pad.
 */
#include "game/core/paths/pathsystem.h"

#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/primitives/kzdebugprimitivedrawable.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "game/core/blocks/buildableblock.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/paths/pathgraphbuilder.h"

#include <algorithm>

PathSystem* gPathSystem = nullptr;

namespace {

BuildableBlock* FindPad(RuntimeHandle handle) {
    // An object that is not a BuildableBlock gives null as well, so callers need only one check.
    return handle == cNoHandle ? nullptr
                               : dynamic_cast<BuildableBlock*>(gpObjectManager->GetObjectByHandle(handle));
}

} // namespace

PathSystem::~PathSystem() {
    DestroyAllGraphs();
}

PathGraph* PathSystem::GetPathGraph(const KZString& name) const {
    // With no graphs at all, begin() equals end(), and an empty name gives null too.
    const auto found = name.IsEmpty() ? mGraphs.begin() : mGraphs.find(name);
    return found != mGraphs.end() ? found->second : nullptr;
}

// A graph has lost the nodes that have no route, so its closest node may lie in another part of the level.
PathNode* PathSystem::FindEntryNode(const PathGraph& graph, const KZVector3& position) const {
    const PathGraph* base = GetPathGraph(cBasePathGraphName);
    const PathNode* closest = (base ? *base : graph).GetClosestNode(position, false);
    // A copy keeps its nodes at the positions of the base graph, so a radius of 0 finds the same
    // node or none.
    PathNode* node = closest ? graph.GetClosestNodeWithin(closest->GetPosition(), 0.0f) : nullptr;
    // The destination has no next node, so HasRoute is false there and it needs a test of its own.
    return node && (node->HasRoute() || node == graph.GetDestinationNode()) ? node : nullptr;
}

PathGraph* PathSystem::ReplaceGraph(const KZString& name) {
    auto* graph = KZCreate<PathGraph>();
    graph->SetName(name);
    // The new graph is still empty here, and the caller has to fill it. Pointers to the old one
    // hold until the end of the frame.
    gpObjectManager->AddToDeleteList(std::exchange(mGraphs[name], graph));
    mArePreviewsStale = true;
    return graph;
}

void PathSystem::BuildPathGraph(const KZString& name, const KZArray<KZSafePtr<Block>>& blocks, f32 spacing) {
    // GetNodesUnderTower uses this spacing for all graphs, so it has to match the lattice that the
    // copies were made from.
    mNodeSpacing = spacing;
    mSpawnBlocks.clear();
    std::ranges::copy_if(blocks, std::back_inserter(mSpawnBlocks),
                         [](const Block* block) { return block && block->IsA(SpawnBlock::cTypeHash); });
    PathGraph* graph = ReplaceGraph(name);
    AddBlocksToGraph(graph, blocks, spacing);
    mMovingGround.Watch(graph, blocks);
}

void PathSystem::CreateGraphCopy(const KZString& name, const PathGraph* source) {
    if (source && source->GetName() != name)
        ReplaceGraph(name)->CopyFrom(name, *source);
}

void PathSystem::DestroyGraph(const KZString& name) {
    PathGraph* graph = GetPathGraph(name);
    // Compares pointers, not names, because an empty name stands for the first graph and is not
    // its key.
    std::erase_if(mGraphs, [graph](const auto& entry) { return entry.second == graph; });
    gpObjectManager->AddToDeleteList(graph);
    mArePreviewsStale = true;
}

void PathSystem::DestroyAllGraphs() {
    for (const auto& [name, graph] : std::exchange(mGraphs, {}))
        gpObjectManager->AddToDeleteList(graph);
    mSpawnBlocks.clear();
    std::ranges::fill(mPreviews, Preview());
}

void PathSystem::RemoveUnreachableNodes() {
    for (const auto& [name, graph] : mGraphs)
        graph->RemoveUnreachableNodes();
}

// For loops that post messages: a handler may change the map.
KZArray<PathGraph*> PathSystem::CopyGraphList() const {
    KZArray<PathGraph*> graphs;
    for (const auto& [name, graph] : mGraphs)
        graphs.push_back(graph);
    return graphs;
}

// A tower covers three by three points of the lattice.
KZArray<PathNode*> PathSystem::GetNodesUnderTower(const PathGraph& graph, const KZVector3& position) const {
    constexpr f32 cMatchRadius = 2.236f;
    KZArray<PathNode*> nodes;
    // With a spacing of 30, a tower at x = 100 looks at 70, 100 and 130, and likewise in y. Points
    // without a node nearby are skipped, so a tower at the edge of the floor gets fewer than nine.
    for (const f32 x : {-mNodeSpacing, 0.0f, mNodeSpacing}) {
        for (const f32 y : {-mNodeSpacing, 0.0f, mNodeSpacing}) {
            if (PathNode* node = graph.GetClosestNodeWithin(position + KZVector3(x, y, 0.0f), cMatchRadius))
                nodes.push_back(node);
        }
    }
    return nodes;
}

void PathSystem::ApplyTowerCost(const KZVector3& position, f32 amount) {
    const KZArray<PathGraph*> graphs = CopyGraphList();
    for (PathGraph* graph : graphs) {
        const KZArray<PathNode*> nodes = GetNodesUnderTower(*graph, position);
        if (nodes.empty())
            continue;
        for (PathNode* node : nodes)
            graph->AddCost(node, amount);
        // This also wipes a query graph's detour around a previewed pad, which the stale flag
        // brings back.
        graph->CalculatePaths(true);
        mArePreviewsStale = true;
    }
    // Posting waits until all graphs have their new routes, so that no handler sees one graph with
    // the tower and another without it.
    for (const PathGraph* graph : graphs) {
        if (graph->GetDestinationNode())
            graph->PostCostUpdated();
    }
}

void PathSystem::SetPreviewBlock(RuntimeHandle handle, u32 slot) {
    if (slot >= cNumPreviewSlots)
        return;
    // Anything but a pad becomes cNoHandle, so moving the pointer from one such object to another
    // calculates nothing.
    const RuntimeHandle pad = FindPad(handle) ? handle : cNoHandle;
    if (std::exchange(mPreviews[slot].mPad, pad) != pad || mArePreviewsStale)
        UpdateQueryGraphs();
}

BuildableBlock* PathSystem::GetPreviewBlock(u32 slot) const {
    return IsPathBlocked(slot) ? FindPad(mPreviews[slot].mPad) : nullptr;
}

// A route that has to pass through a tower costs more than the tower.
bool PathSystem::IsAnySpawnBlocked(const PathGraph& graph) const {
    return std::ranges::any_of(mSpawnBlocks, [&](Block* spawn) {
        const PathNode* node = spawn ? FindEntryNode(graph, spawn->GetPosition()) : nullptr;
        // A route of length 900 through a tower costs at least 1000900 and counts as blocked,
        // while a free detour of 2400 does not. Spawn points without an entry node are left out.
        return node && node->GetDistance() > cTowerCost;
    });
}

void PathSystem::UpdateQueryGraphs() {
    // Cleared before any message is posted, so that a change made by a handler sets it again and
    // is not lost.
    mArePreviewsStale = false;
    for (Preview& preview : mPreviews)
        preview.mBlocksPath = false;
    for (PathGraph* graph : CopyGraphList()) {
        if (!graph->GetName().StartsWith(cQueryGraphPrefix))
            continue;
        bool isPreviewed = false;
        for (Preview& preview : mPreviews) {
            BuildableBlock* pad = FindPad(preview.mPad);
            if (!pad)
                continue;
            // The costs are taken back at once, but the routes keep showing the way around the pad.
            const KZArray<PathNode*> nodes = GetNodesUnderTower(*graph, pad->GetBuildPosition());
            for (PathNode* node : nodes)
                graph->AddCost(node, cTowerCost);
            // Must run between the two cost changes: the distances that IsAnySpawnBlocked reads
            // below still include the tower, although the nodes no longer do. Each pad is thus
            // judged alone, without the other player's.
            graph->CalculatePaths(true);
            for (PathNode* node : nodes)
                graph->AddCost(node, -cTowerCost);
            preview.mBlocksPath |= IsAnySpawnBlocked(*graph);
            graph->PostCostUpdated();
            isPreviewed = true;
        }
        // Without a pad the routes are calculated from the plain costs, which removes the detour
        // of an earlier preview.
        if (!isPreviewed) {
            graph->CalculatePaths(true);
            graph->PostCostUpdated();
        }
    }
}

void PathSystem::DrawDebug() const {
    constexpr KZVector3 cLift = {0.0f, 0.0f, 2.0f};
    constexpr KZColor cEdgeColor = {1, 1, 0, 1}, cShortcutColor = {0, 1, 1, 1};

    KZDebugPrimitiveDrawable* lines = gpGraphicsManager ? gpGraphicsManager->GetDebugDrawable() : nullptr;
    // BeginLines comes last in the test, so it is not called when there is nothing to draw, and
    // once it succeeds the code always reaches EndLines.
    if (!(mShowPathEdges || mShowCollapsedPaths) || !lines || !lines->BeginLines(cWorldSpace))
        return;
    if (const PathGraph* base = mShowPathEdges ? GetPathGraph(cBasePathGraphName) : nullptr) {
        for (const auto& node : base->GetNodes()) {
            for (const PathEdge* edge : node->GetEdges())
                lines->AddLine(node->GetPosition() + cLift,
                               edge->GetOtherNode(node.get())->GetPosition() + cLift, cEdgeColor);
        }
    }
    for (const auto& [name, graph] : mGraphs) {
        if (!mShowCollapsedPaths || name.StartsWith(cQueryGraphPrefix))
            continue;
        for (Block* spawn : mSpawnBlocks) {
            const PathNode* node = spawn ? FindEntryNode(*graph, spawn->GetPosition()) : nullptr;
            // HasRoute ensures that GetNextNode gives a node to draw to. The lines lie at twice
            // the lift, above those of the base graph.
            for (; node && node->HasRoute(); node = node->GetNextNode(true))
                lines->AddLine(node->GetPosition() + 2 * cLift,
                               node->GetNextNode(true)->GetPosition() + 2 * cLift, cShortcutColor);
        }
    }
    lines->EndLines();
}

void PathSystem::RegisterMessages() {
    Subscribe(MessageType::PathUpdateTowerBuilt);
    Subscribe(MessageType::PathUpdateTowerSold);
    Subscribe(MessageType::PathUpdateTowerPos);
}

void PathSystem::HandleMessage(KZMessage* message) {
    // Both the built and the position message add the full cost, while a sale takes it off once. A
    // tower announced by both would leave 1e6 behind on its nodes.
    if (const auto* built = KZRead<MessageType::PathUpdateTowerBuilt>(message))
        ApplyTowerCost(built->mTowerPos, cTowerCost);
    else if (const auto* standing = KZRead<MessageType::PathUpdateTowerPos>(message))
        ApplyTowerCost(standing->mTowerPos, cTowerCost);
    else if (const auto* sold = KZRead<MessageType::PathUpdateTowerSold>(message))
        ApplyTowerCost(sold->mTowerPos, -cTowerCost);
    if (!message->IsHandled())
        KZMessageTarget::HandleMessage(message);
}
