#include "game/core/paths/pathgraph.h"

#include "engine/messages/kzpost.h"
#include "game/core/blocks/block.h"

#include <algorithm>
#include <queue>

namespace {

// Twice the usual search radius, so that a search looks into four cells.
constexpr f32 cCellSize = 2 * PathGraph::cNearEnough;

// Positions far outside any level, and NaN, share the outermost cells.
i32 GetCell(f32 coordinate) {
    constexpr f32 cLimit = 1e6f;
    const f32 cell = std::floor(coordinate / cCellSize);
    return static_cast<i32>(cell > -cLimit ? std::min(cell, cLimit) : -cLimit);
}

u64 GetCellKey(i32 x, i32 y) {
    return u64{static_cast<u32>(x)} << 32 | static_cast<u32>(y);
}

} // namespace

u32 PathGraph::NextRevision() {
    static std::atomic<u32> lastRevision = 0;
    return ++lastRevision;
}

// Visits at least the nodes within the radius, in no particular order.
template <class Visitor>
void PathGraph::ForEachNodeNear(const KZVector3& position, f32 radius, Visitor&& visit) const {
    const i32 lastX = GetCell(position.x + radius), lastY = GetCell(position.y + radius);
    for (i32 x = GetCell(position.x - radius); x <= lastX; ++x) {
        for (i32 y = GetCell(position.y - radius); y <= lastY; ++y) {
            const auto cell = mGrid.find(GetCellKey(x, y));
            for (PathNode* node = cell != mGrid.end() ? cell->second : nullptr; node;
                 node = node->mNextInCell)
                visit(node);
        }
    }
}

PathNode* PathGraph::GetClosestNodeWithin(const KZVector3& position, f32 radius, bool needRoute) const {
    PathNode* best = nullptr;
    f32 bestDistance = radius * radius;
    ForEachNodeNear(position, radius, [&](PathNode* node) {
        const f32 distance = (node->mPosition - position).LengthSquared();
        const bool isBetter =
            distance < bestDistance || (distance == bestDistance && (!best || node->mIndex < best->mIndex));
        if (isBetter && (!needRoute || node->HasRoute())) {
            best = node;
            bestDistance = distance;
        }
    });
    return best;
}

PathNode* PathGraph::GetClosestNode(const KZVector3& position, bool needRoute, f32 nearEnough) const {
    PathNode* best = GetClosestNodeWithin(position, nearEnough, needRoute);
    // Most positions that miss, such as a mob's on a bend, miss only narrowly.
    if (!best)
        best = GetClosestNodeWithin(position, 2 * cCellSize, needRoute);
    if (best)
        return best;
    f32 bestDistance = cMaxFloat;
    for (const auto& node : mNodes) {
        const f32 distance = (node->mPosition - position).LengthSquared();
        if (distance < bestDistance && (!needRoute || node->HasRoute())) {
            best = node.get();
            bestDistance = distance;
        }
    }
    return best;
}

bool PathGraph::GetPathPositions(const KZVector3& start, KZArray<KZVector3>* positions,
                                 bool useShortcuts) const {
    const PathNode* node = GetClosestNode(start, false);
    if (!node || !mDestination)
        return false;
    positions->clear();
    for (; node && node != mDestination; node = node->GetNextNode(useShortcuts))
        positions->push_back(node->mPosition);
    positions->push_back(mDestination->mPosition);
    return true;
}

bool PathGraph::SetDestinationNode(PathNode* node) {
    if (!node || node->mIndex >= mNodes.size() || mNodes[node->mIndex].get() != node)
        return false;
    if (std::exchange(mDestination, node) != node)
        CalculatePaths(false);
    return true;
}

void PathGraph::AddCost(PathNode* node, f32 amount) {
    node->mCost = std::max(node->mCost + amount, 0.0f);
}

// Dijkstra's algorithm, outward from the destination. Of two open nodes at the same distance, the one that was
// found first is closed first; that decides which of several equally long routes the mobs take.
void PathGraph::CalculatePaths(bool silent) {
    using enum PathNode::SearchState;
    if (!mDestination)
        return;
    mDestination->mCost = 0.0f;
    for (const auto& node : mNodes) {
        node->mSearchState = Unvisited;
        node->mIsBlocked = node->mCost > 0.0f;
        node->mNextNode = nullptr;
        node->mShortcutNode.store(nullptr, std::memory_order_relaxed);
    }

    // An entry holds the distance in its high bits and the search order in its low bits. Non-negative floats sort
    // like their bit patterns.
    std::priority_queue<u64, KZArray<u64>, std::greater<>> open;
    KZArray<PathNode*> found;
    found.reserve(mNodes.size());
    const auto reach = [&](PathNode* node, PathNode* next, f32 distance) {
        if (node->mSearchState == Unvisited) {
            node->mSearchState = Open;
            node->mSearchOrder = static_cast<u32>(found.size());
            found.push_back(node);
        }
        node->mDistance = distance;
        node->mNextNode = next;
        open.push(u64{std::bit_cast<u32>(distance)} << 32 | node->mSearchOrder);
    };

    reach(mDestination, nullptr, 0.0f);
    while (!open.empty()) {
        PathNode* current = found[static_cast<u32>(open.top())];
        open.pop();
        if (std::exchange(current->mSearchState, Closed) == Closed)
            continue;
        for (const PathEdge* edge : current->mEdges) {
            PathNode* node = edge->mNodeA == current ? edge->mNodeB : edge->mNodeA;
            const f32 distance = edge->mLength + current->mDistance + current->mCost;
            if (node->mSearchState == Unvisited || (node->mSearchState == Open && distance < node->mDistance))
                reach(node, current, distance);
        }
    }
    mRevision = NextRevision();
    if (!silent)
        PostCostUpdated();
}

void PathGraph::PostCostUpdated() const {
    KZPost<MessageType::PathCostUpdated>(cNoHandle, cSubscribers, mName);
}

PathNode* PathGraph::AddNode(const KZVector3& position, PathNodeKind kind) {
    PathNode* node = mNodes.emplace_back(new PathNode).get();
    node->mPosition = position;
    node->mKind = kind;
    node->mIndex = static_cast<u32>(mNodes.size() - 1);
    AddNodeToGrid(node);
    return node;
}

void PathGraph::AddNodeToGrid(PathNode* node) {
    const u64 key = GetCellKey(GetCell(node->mPosition.x), GetCell(node->mPosition.y));
    node->mNextInCell = std::exchange(mGrid[key], node);
}

void PathGraph::AddEdge(PathNode* a, PathNode* b, bool oneWay) {
    if (!a || !b)
        return;
    PathEdge* edge = &mEdges.emplace_back();
    edge->SetNodes(a, b);
    edge->mIsOneWay = oneWay;
    if (!oneWay)
        a->AddEdge(edge);
    b->AddEdge(edge);
}

void PathGraph::ConnectPositions(const KZVector3& a, const KZVector3& b, bool oneWay) {
    AddEdge(GetClosestNode(a, false), GetClosestNode(b, false), oneWay);
}

// A breadth-first walk. The order in which it adds the edges also decides between equally long routes.
void PathGraph::ConnectNeighbours() {
    constexpr f32 cReach = cVoxelSize + 1.0f;
    // Only a level with many blocks in one place has more, and its edges would grow with their square.
    constexpr size_t cMaxNeighbours = 32;
    constexpr u32 cNotQueued = ~0u;

    for (const auto& node : mNodes)
        node->ClearEdges();
    mEdges.clear();

    KZArray<PathNode*> queue;
    KZArray<u32> places(mNodes.size(), cNotQueued); // each node's index in the queue
    const auto enqueue = [&](PathNode* node) {
        if (places[node->mIndex] != cNotQueued)
            return;
        places[node->mIndex] = static_cast<u32>(queue.size());
        queue.push_back(node);
    };
    KZArray<PathNode*> neighbours;
    u32 place = 0;
    for (const auto& seed : mNodes) {
        for (enqueue(seed.get()); place < queue.size(); ++place) {
            PathNode* current = queue[place];
            neighbours.clear();
            ForEachNodeNear(current->mPosition, cReach, [&](PathNode* node) {
                if (places[node->mIndex] > place && neighbours.size() < cMaxNeighbours &&
                    (node->mPosition - current->mPosition).LengthSquared() < cReach * cReach)
                    neighbours.push_back(node);
            });
            std::ranges::sort(neighbours, {}, [&](const PathNode* node) {
                return std::pair(places[node->mIndex], node->mIndex);
            });
            for (PathNode* node : neighbours) {
                AddEdge(node, current, false);
                enqueue(node);
            }
        }
    }
}

void PathGraph::RemoveUnreachableNodes() {
    const auto isUnreachable = [this](const auto& node) {
        return &*node != mDestination && !node->HasRoute();
    };
    if (!mDestination || std::ranges::none_of(mNodes, isUnreachable))
        return;
    const auto isCutOff = [&](const PathEdge* edge) {
        return isUnreachable(edge->mNodeA) || isUnreachable(edge->mNodeB);
    };
    for (const auto& node : mNodes)
        std::erase_if(node->mEdges, isCutOff);
    for (PathEdge& edge : mEdges) {
        if (edge.mNodeA && isCutOff(&edge))
            edge.mNodeA = edge.mNodeB = nullptr;
    }
    std::erase_if(mNodes, isUnreachable);

    mGrid.clear();
    for (u32 index = 0; index < mNodes.size(); ++index) {
        mNodes[index]->mIndex = index;
        AddNodeToGrid(mNodes[index].get());
    }
    mRevision = NextRevision();
}

void PathGraph::CopyFrom(const KZString& name, const PathGraph& source) {
    Clear();
    mName = name;
    mNodes.reserve(source.mNodes.size());
    for (const auto& original : source.mNodes) {
        PathNode* node = mNodes.emplace_back(new PathNode).get();
        node->mPosition = original->mPosition;
        node->mKind = original->mKind;
        node->mIndex = original->mIndex;
        node->mCost = original->mCost;
        node->mBlocks = original->mBlocks;
    }
    const auto getCopy = [this](const PathNode* node) { return node ? mNodes[node->mIndex].get() : nullptr; };
    for (const auto& original : source.mNodes)
        getCopy(original.get())->mNextInCell = getCopy(original->mNextInCell);
    for (const auto& [cell, node] : source.mGrid)
        mGrid.emplace(cell, getCopy(node));
    for (const PathEdge& edge : source.mEdges)
        AddEdge(getCopy(edge.mNodeA), getCopy(edge.mNodeB), edge.mIsOneWay);
    mDestination = getCopy(source.mDestination);
}

void PathGraph::Clear() {
    mDestination = nullptr;
    mGrid.clear();
    mEdges.clear();
    mNodes.clear();
    mRevision = NextRevision();
}
