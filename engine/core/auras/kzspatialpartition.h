#pragma once

// Finds what lies near a point, among positions that are put in anew each frame. Positions are sorted into
// cells by x and y; what lies outside the bounds is not kept.

#include "engine/allocator/kzcontainers.h"
#include "engine/core/kzruntimehandle.h"
#include "engine/math/kzrect.h"
#include "engine/math/kzvector.h"

class KZSpatialPartition {
public:
    struct Entry {
        f32 x, y, z;
        RuntimeHandle mHandle;
    };

    static constexpr u32 cDeepest = 16;

    // A cell that holds more than bucketSize entries is split in four, at most maxDepth times.
    KZSpatialPartition(const KZRect& bounds, u32 bucketSize, u32 maxDepth);

    // In place of all that was there.
    void Build(const KZArray<Entry>& entries);
    // Appends the handles at most radius away.
    void QueryRadius(const KZVector3& centre, f32 radius, KZArray<RuntimeHandle>& out) const;

private:
    struct Node {
        u32 mBegin = 0, mEnd = 0; // in mEntries
        u32 mFirstChild = 0;      // of four; 0 for none
        KZVector2 mMiddle = {};
    };

    void Split(u32 node, const KZRect& bounds, u32 depth);

    const KZRect mBounds;
    const u32 mBucketSize;
    const u32 mMaxDepth;
    // A query costs the memory that it touches, so all lies side by side, the entries cell by cell.
    KZArray<Node> mNodes; // the root first
    KZArray<Entry> mEntries;
    KZArray<Entry> mUnsorted; // of the cell that is being split
};
