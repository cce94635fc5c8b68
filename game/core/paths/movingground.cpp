/*
 * Decides who rides along while blocks move away from the nodes made from them. Watch records each
 * block's position at that time, and the difference to its present position tells how far the
 * ground has moved. The queries map positions to nodes and nodes to blocks, so they need a prior
 * Watch with the current graph.
 */
#include "game/core/paths/movingground.h"

#include "game/core/blocks/block.h"
#include "game/core/paths/pathgraph.h"

#include <algorithm>

bool MovingGround::Piece::IsMoving() const {
    return mBlock && mBlock->IsOnItsWay();
}

bool MovingGround::Piece::Carries(const PathNode& node) const {
    return std::ranges::find(node.GetBlocks(), mBlock.Get(), &KZSafePtr<Block>::Get) !=
           node.GetBlocks().end();
}

void MovingGround::Watch(PathGraph* graph, const KZArray<KZSafePtr<Block>>& blocks) {
    mGraph = graph;
    mPieces.clear();
    for (Block* block : blocks) {
        // Blocks without transformations, or that are neither walkable nor road, are left out,
        // which keeps the searches below short.
        if (block && !block->mTransforms.empty() && (block->IsWalkable() || block->IsRoadBlock()))
            mPieces.push_back({block, block->GetPosition()});
    }
}

const PathNode* MovingGround::FindNode(const KZVector3& position) const {
    return mGraph ? mGraph->GetClosestNode(position, false) : nullptr;
}

bool MovingGround::IsMoving() const {
    return std::ranges::any_of(mPieces, &Piece::IsMoving);
}

bool MovingGround::IsMoving(const PathNode& node) const {
    return std::ranges::any_of(mPieces,
                               [&](const Piece& piece) { return piece.IsMoving() && piece.Carries(node); });
}

bool MovingGround::HasLeft(const KZVector3& position) const {
    const PathNode* node = FindNode(position);
    return node && IsMoving(*node);
}

Block* MovingGround::FindCarrier(const KZVector3& position) const {
    for (const Piece& piece : mPieces) {
        if (!piece.IsMoving())
            continue;
        // Takes the position back to where the nodes are. If a piece has moved from x = 100 to
        // 160, a mover at 170 is looked up at 110.
        const KZVector3 oldPosition = position - (piece.mBlock->GetPosition() - piece.mPosition);
        const PathNode* node = FindNode(oldPosition);
        if (!node || !piece.Carries(*node))
            continue;
        // Those who stand on firm ground stay there when a piece passes by.
        const PathNode* here = FindNode(position);
        // The piece wins if the ground here is moving too, or if its node lies closer to the old
        // position than the local node does to the present one.
        if (IsMoving(*here) || (node->GetPosition() - oldPosition).LengthSquared() <
                                   (here->GetPosition() - position).LengthSquared())
            return piece.mBlock;
    }
    return nullptr;
}
