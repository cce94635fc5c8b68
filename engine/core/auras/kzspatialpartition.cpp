#include "engine/core/auras/kzspatialpartition.h"

#include <algorithm>

KZSpatialPartition::KZSpatialPartition(const KZRect& bounds, u32 bucketSize, u32 maxDepth, u32 depth)
    : mBounds(bounds), mBucketSize(bucketSize), mMaxDepth(maxDepth), mDepth(depth) {}

bool KZSpatialPartition::Insert(const Entry& entry) {
    if (!mBounds.Contains(entry.mPosition.x, entry.mPosition.y))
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
    if (mBounds.mMax.x < centre.x - radius || mBounds.mMin.x > centre.x + radius ||
        mBounds.mMin.y > centre.y + radius || mBounds.mMax.y < centre.y - radius)
        return;
    for (const KZSpatialPartition& child : mChildren)
        child.QueryRadius(centre, radius, out);
    for (const Entry& entry : mEntries)
        if ((entry.mPosition - centre).LengthSquared() <= radius * radius)
            out.push_back(entry.mHandle);
}

void KZSpatialPartition::Clear() {
    mEntries.clear();
    mChildren.clear();
}
