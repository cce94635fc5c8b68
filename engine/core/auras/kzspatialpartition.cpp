#include "engine/core/auras/kzspatialpartition.h"

#include <algorithm>

KZSpatialPartition::KZSpatialPartition(const KZRect& bounds, u32 bucketSize, u32 maxDepth, u32 depth)
    : mBounds(bounds), mBucketSize(bucketSize), mMaxDepth(maxDepth), mDepth(depth) {}

bool KZSpatialPartition::Insert(const Entry& entry) {
    if (!mBounds.Contains(entry.x, entry.y))
        return false;
    if (!mChildren.empty())
        return InsertIntoChildren(entry);

    mEntries.push_back(entry);
    if (mEntries.size() > mBucketSize && mDepth < mMaxDepth) {
        Split();
        for (const Entry& moved : mEntries)
            InsertIntoChildren(moved);
        mEntries.clear();
    }
    return true;
}

bool KZSpatialPartition::InsertIntoChildren(const Entry& entry) {
    return std::any_of(mChildren.begin(), mChildren.end(),
                       [&](KZSpatialPartition& child) { return child.Insert(entry); });
}

void KZSpatialPartition::Split() {
    const KZVector2 min = mBounds.mMin;
    const KZVector2 half = (mBounds.mMax - min) * 0.5f;
    mChildren.reserve(4);
    for (const KZVector2& offset : {KZVector2(0, half.y), half, KZVector2(half.x, 0), KZVector2()}) {
        KZRect bounds;
        bounds.Set(min.x + offset.x, min.y + offset.y, half.x, half.y);
        mChildren.emplace_back(bounds, mBucketSize, mMaxDepth, mDepth + 1);
    }
}

void KZSpatialPartition::QueryRadius(const KZVector3& centre, f32 radius, KZArray<RuntimeHandle>& out) const {
    Query query{centre,    radius, centre.x - radius, centre.x + radius, centre.y - radius, centre.y + radius,
                out.size()};
    if (Touches(query))
        Find(query, out);
    out.resize(query.mNumFound);
}

bool KZSpatialPartition::Touches(const Query& query) const {
    // Without short cuts, which would cost more in wrong guesses than they save.
    return (mBounds.mMax.x >= query.mMinX) & (mBounds.mMin.x <= query.mMaxX) &
           (mBounds.mMin.y <= query.mMaxY) & (mBounds.mMax.y >= query.mMinY);
}

void KZSpatialPartition::Find(Query& query, KZArray<RuntimeHandle>& out) const {
    for (const KZSpatialPartition& child : mChildren)
        if (child.Touches(query))
            child.Find(query, out);

    // Every handle is written and only those inside are kept: a branch for each would be guessed wrong too
    // often.
    if (out.size() < query.mNumFound + mEntries.size())
        out.resize(2 * (query.mNumFound + mEntries.size()));
    RuntimeHandle* found = out.data() + query.mNumFound;
    for (const Entry& entry : mEntries) {
        const f32 x = entry.x - query.mCentre.x, y = entry.y - query.mCentre.y, z = entry.z - query.mCentre.z;
        *found = entry.mHandle;
        found += x * x + y * y + z * z <= query.mRadius * query.mRadius;
    }
    query.mNumFound = static_cast<size_t>(found - out.data());
}

void KZSpatialPartition::Clear() {
    mEntries.clear();
    mChildren.clear();
}
