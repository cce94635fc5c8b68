/*
 * Build drops entries outside the bounds, Split sorts the rest into one contiguous range for each
 * cell, and the coordinates are then copied by axis. A query walks the nodes with a stack and
 * hands out matches in batches. Its progress is kept in Query, so queries can run in parallel with
 * each other, but not with Build.
 */
#include "engine/core/auras/kzspatialpartition.h"

#include "engine/utilities/kztypes.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>
#include <utility>

// The depth is capped because the stack in Query has a fixed size. The single node is an empty
// leaf, so a query before the first Build finds nothing.
KZSpatialPartition::KZSpatialPartition(const KZRect& bounds, u32 bucketSize, u32 maxDepth)
    : mBounds(bounds), mBucketSize(bucketSize), mMaxDepth(std::min(maxDepth, cDeepest)), mNodes(1) {}

void KZSpatialPartition::Build(const KZArray<Entry>& entries) {
    mEntries.clear();
    std::copy_if(entries.begin(), entries.end(), std::back_inserter(mEntries),
                 [&](const Entry& entry) { return mBounds.Contains(entry.x, entry.y); });
    mNodes.assign(1, {.mEnd = static_cast<u32>(mEntries.size())});
    Split(0, mBounds, 0);
    for (KZArray<f32>& coordinates : mCoordinates)
        coordinates.resize(mEntries.size() + 3); // The last test may read beyond the entries.
    // Split reorders mEntries, so the copies can only be made now.
    for (size_t i = 0; i < mEntries.size(); ++i) {
        mCoordinates[0][i] = mEntries[i].x;
        mCoordinates[1][i] = mEntries[i].y;
        mCoordinates[2][i] = mEntries[i].z;
    }
}

void KZSpatialPartition::Split(u32 node, const KZRect& bounds, u32 depth) {
    u32 next = mNodes[node].mBegin;
    const u32 end = mNodes[node].mEnd;
    // Without the depth limit, a cell with more entries at one position than a bucket holds would
    // be split forever.
    if (end - next <= mBucketSize || depth == mMaxDepth)
        return;

    const u32 firstChild = static_cast<u32>(mNodes.size());
    const KZVector2 min = bounds.mMin, middle = min + (bounds.mMax - min) * 0.5f, max = bounds.mMax;
    mNodes[node].mFirstChild = firstChild;
    mNodes[node].mMiddle = middle;
    const KZRect quadrants[] = {{{min.x, middle.y}, {middle.x, max.y}},
                                {middle, max},
                                {{middle.x, min.y}, {max.x, middle.y}},
                                {min, middle}};
    mUnsorted.assign(mEntries.begin() + next, mEntries.begin() + end);
    const auto getQuadrant = [&](const Entry& entry) {
        const u32 back = entry.y < middle.y;
        // An entry on a middle line counts as right or front. The quadrants go round from front
        // left as 0 to 3, so back right gives 2 + (1 ^ 1) = 2. The rectangles above and the
        // touches in Continue must keep the same order.
        return 2 * back + (back ^ (entry.x >= middle.x));
    };
    u32 places[4] = {}; // first the size of each quadrant, and then where its next entry goes
    for (const Entry& entry : mUnsorted)
        ++places[getQuadrant(entry)];
    // With sizes 3, 0, 2, 1 and next at 10, the places become 10, 13, 13, 15, and the last child
    // gets the range from 15 up to but not including 16.
    for (u32& place : places) {
        mNodes.push_back({next, next + place});
        next += std::exchange(place, next);
    }
    for (const Entry& entry : mUnsorted)
        mEntries[places[getQuadrant(entry)]++] = entry;
    // The entries are back in mEntries, so the recursion may overwrite mUnsorted.
    for (u32 child = 0; child < 4; ++child)
        Split(firstChild + child, quadrants[child], depth + 1);
}

void KZSpatialPartition::QueryRadius(const KZVector3& centre, f32 radius, KZArray<RuntimeHandle>& out) const {
    ForEachInRadius(centre, radius, [&](const Entry& entry) { out.push_back(entry.mHandle); });
}

u32 KZSpatialPartition::TestEntries(const Query& query, u32 first, u32 count) const {
    using Floats [[gnu::vector_size(16)]] = f32;
    using Bits [[gnu::vector_size(16)]] = u32;
    Bits inside = {}, bits = {1, 2, 4, 8};
    for (u32 i = first; i < first + count; i += 4, bits <<= 4) {
        const auto getOffsets = [&](u32 axis) {
            Floats coordinates;
            std::memcpy(&coordinates, &mCoordinates[axis][i], sizeof coordinates);
            return coordinates - query.mCentre[axis];
        };
        const Floats x = getOffsets(0), y = getOffsets(1), z = getOffsets(2);
        inside |= bits & std::bit_cast<Bits>(x * x + y * y + z * z <= query.mRadius * query.mRadius);
    }
    // The last group of four may reach beyond the count. For a count of 5, the shift by 27 keeps
    // the low five bits. The count must not be 0, because a shift by 32 is undefined.
    return (inside[0] | inside[1] | inside[2] | inside[3]) & ~0u >> (32 - count);
}

// Children are written unconditionally and counted only if they match, because a branch for each would be
// mispredicted too often.
u32 KZSpatialPartition::Continue(Query* query, const Entry** found) const {
    const KZVector3 centre = query->mCentre;
    const f32 radius = query->mRadius;
    u32 numFound = 0;
    while (numFound < cBatchSize && (query->mNext < query->mEnd || query->mNumOpen > 0)) {
        if (query->mNext < query->mEnd) {
            const u32 first = query->mNext,
                      count = std::min({query->mEnd - first, cBatchSize - numFound, 32u});
            for (u32 inside = TestEntries(*query, first, count); inside != 0; inside &= inside - 1)
                found[numFound++] = &mEntries[first + static_cast<u32>(std::countr_zero(inside))];
            query->mNext += count;
        } else if (const Node& node = mNodes[query->mOpen[--query->mNumOpen]]; node.mFirstChild) {
            // The circle's bounding square touches a child if it extends to that child's side of the middle.
            const u32 left = node.mMiddle.x >= centre.x - radius, right = node.mMiddle.x <= centre.x + radius;
            const u32 back = node.mMiddle.y >= centre.y - radius, front = node.mMiddle.y <= centre.y + radius;
            const u32 touches[] = {front & left, front & right, back & right, back & left};
            // Children are pushed in reverse, so that the first is visited first and entries come
            // out in stored order. Each level adds at most three nodes to the stack, so 16 levels
            // leave at most 49 open.
            for (u32 child = 4; child-- > 0;) {
                query->mOpen[query->mNumOpen] = node.mFirstChild + child;
                query->mNumOpen += touches[child];
            }
        } else {
            query->mNext = node.mBegin;
            query->mEnd = node.mEnd;
        }
    }
    return numFound;
}
