#pragma once

// A quadtree that finds the objects near a point. It is rebuilt every frame. Positions are sorted into cells
// by x and y, and positions outside the bounds are dropped.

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

    // Replaces the contents of the tree.
    void Build(const KZArray<Entry>& entries);
    // Appends the handles of all entries within the radius.
    void QueryRadius(const KZVector3& centre, f32 radius, KZArray<RuntimeHandle>& out) const;
    // Calls the function with the entry of each of these, in the same order.
    template <class Function>
    void ForEachInRadius(const KZVector3& centre, f32 radius, Function&& function) const {
        Query query = {centre, radius};
        const Entry* found[cBatchSize];
        while (const u32 count = Continue(&query, found))
            for (u32 i = 0; i < count; ++i)
                function(*found[i]);
    }

private:
    struct Node {
        u32 mBegin = 0, mEnd = 0; // a range in mEntries
        u32 mFirstChild = 0;      // the first of four children, or 0 for a leaf
        KZVector2 mMiddle = {};
    };

    struct Query {
        Query(const KZVector3& centre, f32 radius) : mCentre(centre), mRadius(radius) { mOpen[0] = 0; }

        KZVector3 mCentre;
        f32 mRadius;
        u32 mNext = 0, mEnd = 0; // the entries of the present cell that have not been tested
        u32 mNumOpen = 1;
        u32 mOpen[3 * cDeepest + 5]; // a stack of the nodes still to visit
    };

    static constexpr u32 cBatchSize = 256;

    // Finds the next entries, at most a batch. Returns 0 when there are no more.
    u32 Continue(Query* query, const Entry** found) const;
    // Returns a bit for each of the entries from `first` on that lies within the radius. There are at most 32.
    u32 TestEntries(const Query& query, u32 first, u32 count) const;
    void Split(u32 node, const KZRect& bounds, u32 depth);

    const KZRect mBounds;
    const u32 mBucketSize;
    const u32 mMaxDepth;
    // Queries are limited by memory access, so nodes and entries are stored contiguously, with the entries
    // grouped by cell.
    KZArray<Node> mNodes; // the root comes first
    KZArray<Entry> mEntries;
    KZArray<f32> mCoordinates[3]; // those of the entries again, so that four can be tested at once
    KZArray<Entry> mUnsorted;     // the entries of the cell that is being split
};
