#pragma once

// Owns the path graphs by name. It raises the cost of the nodes under each tower so that routes bend around towers,
// and it tells whether a tower on the pad that a player points at would block the route.
//
// Only the Update job changes it. A graph that is destroyed or replaced lives until the end of the frame.

#include "engine/messages/kzmessagetarget.h"
#include "game/core/paths/movingground.h"
#include "game/core/paths/pathgraph.h"

class BuildableBlock;

// The graph of the whole level. All others are copies of it.
constexpr const char* cBasePathGraphName = "BasePathGraph";
// The name prefix of the graphs whose routes avoid the previewed pads.
constexpr const char* cQueryGraphPrefix = "Query";

class PathSystem : public KZMessageTarget {
public:
    static constexpr u32 cNumPreviewSlots = 2; // one for each local player
    static constexpr f32 cTowerCost = 1e6f;

    ~PathSystem() override;

    // Returns null for an unknown name. An empty name gives the graph whose name sorts first.
    PathGraph* GetPathGraph(const KZString& name) const;
    const KZMap<KZString, PathGraph*>& GetPathGraphs() const { return mGraphs; }
    // The node at which a mob that stands at the position enters the graph, or null when that part of the level
    // has no route to the graph's destination.
    PathNode* FindEntryNode(const PathGraph& graph, const KZVector3& position) const;
    const MovingGround& GetMovingGround() const { return mMovingGround; }

    // Each of these two replaces the graph of that name.
    void BuildPathGraph(const KZString& name, const KZArray<KZSafePtr<Block>>& blocks, f32 spacing);
    void CreateGraphCopy(const KZString& name, const PathGraph* source);
    void DestroyGraph(const KZString& name);
    void DestroyAllGraphs();
    void RemoveUnreachableNodes();

    // The object that a player points at, or cNoHandle. Setting it every frame is cheap: routes are calculated
    // only when the pad or a cost has changed.
    void SetPreviewBlock(RuntimeHandle handle, u32 slot);
    // Whether a tower on the slot's pad would leave some spawn point without a free route.
    bool IsPathBlocked(u32 slot) const { return slot < cNumPreviewSlots && mPreviews[slot].mBlocksPath; }
    // The slot's pad, but only while a tower on it would block the route.
    BuildableBlock* GetPreviewBlock(u32 slot) const;
    void UpdateQueryGraphs();

    void ToggleShowPathEdges() { mShowPathEdges = !mShowPathEdges; }
    void ToggleShowCollapsedPaths() { mShowCollapsedPaths = !mShowCollapsedPaths; }
    // Draws what the two switches ask for as debug lines. Call it every frame.
    void DrawDebug() const;

    void RegisterMessages() override;
    void HandleMessage(KZMessage* message) override;

private:
    struct Preview {
        RuntimeHandle mPad = cNoHandle;
        bool mBlocksPath = false;
    };

    PathGraph* ReplaceGraph(const KZString& name);
    KZArray<PathGraph*> CopyGraphList() const;
    KZArray<PathNode*> GetNodesUnderTower(const PathGraph& graph, const KZVector3& position) const;
    void ApplyTowerCost(const KZVector3& position, f32 amount);
    bool IsAnySpawnBlocked(const PathGraph& graph) const;

    KZMap<KZString, PathGraph*> mGraphs;
    MovingGround mMovingGround;
    KZArray<KZSafePtr<Block>> mSpawnBlocks; // those of the level that was built last
    f32 mNodeSpacing = 30.0f;
    Preview mPreviews[cNumPreviewSlots];
    bool mArePreviewsStale = true;
    bool mShowPathEdges = false;
    bool mShowCollapsedPaths = false;

    KZ_CLASS(PathSystem, KZMessageTarget)
};

extern PathSystem* gPathSystem;
