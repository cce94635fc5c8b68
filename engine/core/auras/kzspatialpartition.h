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

    // A node that holds more than bucketSize entries splits in four, at most maxDepth times.
    KZSpatialPartition(const KZRect& bounds, u32 bucketSize, u32 maxDepth, u32 depth = 0);

    // False when the position lies outside.
    bool Insert(const Entry& entry);
    // Appends the handles at most radius away.
    void QueryRadius(const KZVector3& centre, f32 radius, KZArray<RuntimeHandle>& out) const;
    void Clear();

private:
    struct Query {
        KZVector3 mCentre;
        f32 mRadius;
        f32 mMinX, mMaxX, mMinY, mMaxY; // the square around the circle
        size_t mNumFound;               // what is behind it in the caller's array is room
    };

    void Find(Query& query, KZArray<RuntimeHandle>& out) const;
    bool InsertIntoChildren(const Entry& entry);
    void Split();
    KZVector2 GetMiddle() const;

    KZRect mBounds;
    u32 mBucketSize;
    u32 mMaxDepth;
    u32 mDepth;
    KZArray<Entry> mEntries;
    KZArray<KZSpatialPartition> mChildren; // none or four
};
