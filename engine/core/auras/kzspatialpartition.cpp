#include "engine/core/auras/kzspatialpartition.h"

#include "engine/utilities/kztypes.h"

#include <algorithm>
#include <iterator>

KZSpatialPartition::KZSpatialPartition(const KZRect& bounds, u32 bucketSize, u32 maxDepth)
    : mBounds(bounds), mBucketSize(bucketSize), mMaxDepth(std::min(maxDepth, cDeepest)), mNodes(1) {}

void KZSpatialPartition::Build(const KZArray<Entry>& entries) {
    mEntries.clear();
    std::copy_if(entries.begin(), entries.end(), std::back_inserter(mEntries),
                 [&](const Entry& entry) { return mBounds.Contains(entry.x, entry.y); });
    mNodes.assign(1, {.mEnd = static_cast<u32>(mEntries.size())});
    Split(0, mBounds, 0);
}

void KZSpatialPartition::Split(u32 node, const KZRect& bounds, u32 depth) {
    u32 next = mNodes[node].mBegin;
    const u32 end = mNodes[node].mEnd;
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
    for (const KZRect& quadrant : quadrants) {
        const u32 begin = next;
        for (const Entry& entry : mUnsorted)
            if (quadrant.Contains(entry.x, entry.y))
                mEntries[next++] = entry;
        mNodes.push_back({begin, next});
    }
    for (u32 child = 0; child < 4; ++child)
        Split(firstChild + child, quadrants[child], depth + 1);
}

// Children and handles are written before it is known whether they count: a branch for each would be guessed
// wrong too often.
void KZSpatialPartition::QueryRadius(const KZVector3& centre, f32 radius, KZArray<RuntimeHandle>& out) const {
    u32 open[3 * cDeepest + 5] = {0}; // nodes to visit, the next one last
    u32 numOpen = 1;
    size_t numFound = out.size();
    while (numOpen > 0) {
        const Node& node = mNodes[open[--numOpen]];
        if (node.mFirstChild) {
            // The square around the circle touches a child when it reaches over the middle to its side.
            const u32 left = node.mMiddle.x >= centre.x - radius, right = node.mMiddle.x <= centre.x + radius;
            const u32 back = node.mMiddle.y >= centre.y - radius, front = node.mMiddle.y <= centre.y + radius;
            const u32 touches[] = {front & left, front & right, back & right, back & left};
            for (u32 child = 4; child-- > 0;) {
                open[numOpen] = node.mFirstChild + child;
                numOpen += touches[child];
            }
            continue;
        }
        if (out.size() < numFound + node.mEnd - node.mBegin)
            out.resize(2 * (numFound + node.mEnd - node.mBegin));
        for (u32 i = node.mBegin; i < node.mEnd; ++i) {
            const Entry& entry = mEntries[i];
            const f32 x = entry.x - centre.x, y = entry.y - centre.y, z = entry.z - centre.z;
            out[numFound] = entry.mHandle;
            numFound += x * x + y * y + z * z <= radius * radius;
        }
    }
    out.resize(numFound);
}
