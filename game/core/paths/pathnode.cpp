/*
 * Answers route queries on the nodes of a path graph and edits their edge and block lists. A route
 * is a chain of mNextNode pointers, which GetNextNode follows node by node or by a shortcut.
 * ComputeShortcutNode finds the shortcut by trying the route's nodes from far to near with
 * HasCorridorTo, and the result stays cached in an atomic until ClearEdges drops it.
 */
#include "game/core/paths/pathnode.h"

#include "engine/math/kzrays.h"
#include "game/core/blocks/block.h"

#include <algorithm>

namespace {

constexpr f32 cMaxShortcutClimb = 2.0f;

bool SegmentPassesOverVoxel(const KZVector3& from, const KZVector3& to, const KZVector3& center) {
    constexpr KZVector3 cHalfSquare = {cVoxelSize / 2, cVoxelSize / 2, 0.0f};
    KZCollisionHit hit;
    return TestSegmentAgainstBoxBounds(from, to, {center - cHalfSquare, center + cHalfSquare}, &hit);
}

// Remembers which nodes one search has seen. Each thread has its own, and starting a search costs nothing.
class NodeMarks {
public:
    // Needed before the first Mark: the counter and new marks both start at 0, so without it every
    // node would seem marked already.
    void StartSearch() { ++mSearch; }

    // Returns false when the node was marked already.
    bool Mark(u32 index) {
        if (index >= mMarks.size())
            mMarks.resize(index + 1);
        return std::exchange(mMarks[index], mSearch) != mSearch;
    }

private:
    std::vector<u64> mMarks;
    u64 mSearch = 0;
};

} // namespace

void PathEdge::SetNodes(PathNode* a, PathNode* b) {
    if (!a || !b)
        return;
    mNodeA = a;
    mNodeB = b;
    mLength = (a->GetPosition() - b->GetPosition()).Length();
}

PathNode* PathNode::GetNextNode(bool useShortcut) const {
    if (!useShortcut || !mNextNode)
        return mNextNode;
    // Threads that get here at the same time all compute the same node.
    PathNode* shortcut = mShortcutNode.load(std::memory_order_relaxed);
    // Null can only mean not computed yet, because a node without a next node has returned above
    // and ComputeShortcutNode falls back to mNextNode.
    if (!shortcut) {
        shortcut = ComputeShortcutNode();
        mShortcutNode.store(shortcut, std::memory_order_relaxed);
    }
    return shortcut;
}

PathNode* PathNode::ComputeShortcutNode() const {
    if (mKind != PathNodeKind::Walkable)
        return mNextNode;
    KZArray<PathNode*> candidates;
    // The run ends at the first node of another kind: of Walkable, Walkable, Road, Walkable only
    // the first two are candidates.
    for (PathNode* node = mNextNode; node && node->mKind == PathNodeKind::Walkable; node = node->mNextNode)
        candidates.push_back(node);
    const auto farthest = std::find_if(candidates.rbegin(), candidates.rend(),
                                       [this](const PathNode* node) { return HasCorridorTo(node); });
    return farthest != candidates.rend() ? *farthest : mNextNode;
}

// Whether a chain of free nodes along the straight line leads to the target.
bool PathNode::HasCorridorTo(const PathNode* target) const {
    if (target->mIsBlocked || std::abs(mPosition.z - target->mPosition.z) > cMaxShortcutClimb)
        return false;
    thread_local NodeMarks marks;
    thread_local std::vector<const PathNode*> open;
    marks.StartSearch();
    marks.Mark(mIndex);
    // Replaces whatever the thread's last search left in the list when it returned early.
    open.assign(1, this);
    while (!open.empty()) {
        const PathNode* current = open.back();
        open.pop_back();
        for (const PathEdge* edge : current->mEdges) {
            const PathNode* node = edge->GetOtherNode(current);
            if (node == target)
                return true;
            // Only nodes whose square touches the straight line join the search, so it cannot walk
            // around an obstacle: a blocked or missing node breaks the chain.
            if (!node->mIsBlocked && marks.Mark(node->mIndex) &&
                SegmentPassesOverVoxel(mPosition, target->mPosition, node->mPosition))
                open.push_back(node);
        }
    }
    return false;
}

PathEdge* PathNode::FindEdgeTo(const PathNode* node) const {
    const auto found =
        std::ranges::find_if(mEdges, [&](const PathEdge* edge) { return edge->GetOtherNode(this) == node; });
    return found != mEdges.end() ? *found : nullptr;
}

std::span<const KZSafePtr<Block>> PathNode::GetBlocks() const {
    return mBlocks ? std::span<const KZSafePtr<Block>>(*mBlocks) : std::span<const KZSafePtr<Block>>();
}

void PathNode::AddBlock(Block* block) {
    if (!mBlocks)
        mBlocks = std::make_shared<KZArray<KZSafePtr<Block>>>();
    // A block that is listed already is not added again. A new one shows up in all copies that
    // share the list.
    if (std::ranges::find(*mBlocks, block, &KZSafePtr<Block>::Get) == mBlocks->end())
        mBlocks->push_back(block);
}

void PathNode::AddEdge(PathEdge* edge) {
    constexpr size_t cUsualCount = 4;
    if (mEdges.empty())
        mEdges.reserve(cUsualCount);
    if (std::ranges::find(mEdges, edge) == mEdges.end())
        mEdges.push_back(edge);
}

void PathNode::ClearEdges() {
    // The next node and the shortcut were found over these edges, so they go too. The edges
    // themselves are not deleted here.
    mEdges.clear();
    mNextNode = nullptr;
    mShortcutNode = nullptr;
}
