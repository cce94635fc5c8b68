#pragma once

// The ground that blocks carry to another place. Its nodes stay behind until the routes are recalculated, so in
// the meantime movers that stand on it ride along, and nobody walks where it has been.
// Only the Update job calls Watch. The const functions are thread-safe while it does not.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"
#include "engine/utilities/kzsafeptr.h"

class Block;
class PathGraph;
class PathNode;

class MovingGround {
public:
    // Notes where the blocks are when the graph has been made from them.
    void Watch(PathGraph* graph, const KZArray<KZSafePtr<Block>>& blocks);

    bool IsMoving() const;
    // Returns the block that takes a mover at this position along, or null.
    Block* FindCarrier(const KZVector3& position) const;
    // Whether the ground that the routes expect at this position is moving.
    bool HasLeft(const KZVector3& position) const;

private:
    struct Piece {
        KZSafePtr<Block> mBlock;
        KZVector3 mPosition; // where its nodes are

        bool IsMoving() const;
        bool Carries(const PathNode& node) const;
    };

    const PathNode* FindNode(const KZVector3& position) const;
    bool IsMoving(const PathNode& node) const;

    KZSafePtr<PathGraph> mGraph;
    KZArray<Piece> mPieces;
};
