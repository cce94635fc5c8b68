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

KZVector2 KZSpatialPartition::GetMiddle() const {
    return mBounds.mMin + (mBounds.mMax - mBounds.mMin) * 0.5f;
}

void KZSpatialPartition::Split() {
    const KZVector2 min = mBounds.mMin, middle = GetMiddle(), max = mBounds.mMax;
    const KZRect quadrants[] = {{{min.x, middle.y}, {middle.x, max.y}},
                                {middle, max},
                                {{middle.x, min.y}, {max.x, middle.y}},
                                {min, middle}};
    mChildren.reserve(4);
    for (const KZRect& quadrant : quadrants)
        mChildren.emplace_back(quadrant, mBucketSize, mMaxDepth, mDepth + 1);
}

void KZSpatialPartition::QueryRadius(const KZVector3& centre, f32 radius, KZArray<RuntimeHandle>& out) const {
    Query query{centre,    radius, centre.x - radius, centre.x + radius, centre.y - radius, centre.y + radius,
                out.size()};
    if (mBounds.mMax.x >= query.mMinX && mBounds.mMin.x <= query.mMaxX && mBounds.mMax.y >= query.mMinY &&
        mBounds.mMin.y <= query.mMaxY)
        Find(query, out);
    out.resize(query.mNumFound);
}

// The node touches the query's square; so does a child when the square reaches over the middle to its side.
void KZSpatialPartition::Find(Query& query, KZArray<RuntimeHandle>& out) const {
    if (!mChildren.empty()) {
        const KZVector2 middle = GetMiddle();
        const bool left = middle.x >= query.mMinX, right = middle.x <= query.mMaxX;
        const bool front = middle.y <= query.mMaxY, back = middle.y >= query.mMinY;
        const bool touches[] = {front && left, front && right, back && right, back && left};
        for (size_t child = 0; child < 4; ++child)
            if (touches[child])
                mChildren[child].Find(query, out);
        return;
    }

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
