/*
 * Sorts a crowd into square cells by position, then steps each mover with access to its
 * surroundings. Build copies what neighbours need to know into compact entries and groups them by
 * bucket, so that a search reads only a few short ranges. Step must build first, because the
 * movers query the grid while they step.
 */
#include "game/core/paths/movergrid.h"

#include "engine/threads/kzparallelfor.h"
#include "game/core/paths/pathmovementcontroller.h"

#include <numeric>

namespace {

constexpr f32 cCellSize = 100.0f;
constexpr f32 cFarthestCell = 1e6f;
constexpr u32 cSmallestSide = 16;
constexpr u32 cLargestSerialCrowd = 1024;

// A search looks only at the cell of the position and the eight around it, which covers the range
// only if a cell is at least that wide.
static_assert(cCellSize >= MoverGrid::cRange);

} // namespace

MoverGrid::Neighbour MoverGrid::Describe(const PathMovementController& mover) {
    return {mover.GetState().mPosition, mover.GetState().mDirection, mover.GetCollisionRadius()};
}

// Rounding down keeps cells equally wide across zero: 50 falls into cell 0 and -50 into cell -1.
// Values too large for the cast, and NaN, which fails the comparison, end up in cell 0.
i32 MoverGrid::GetCell(f32 coordinate) {
    const f32 cell = std::floor(coordinate / cCellSize);
    return std::abs(cell) <= cFarthestCell ? static_cast<i32>(cell) : 0;
}

void MoverGrid::Build(const KZArray<PathMovementController*>& movers) {
    mSide = cSmallestSide;
    // Gives at least one bucket per mover: 1000 movers need a side of 32, which makes 1024
    // buckets. Doubling keeps the side a power of two, as the mask in GetBucket requires.
    while (mSide * mSide < movers.size())
        mSide *= 2;

    mUnsorted.resize(movers.size());
    mBuckets.resize(movers.size());
    const auto describe = [&](u32 index) {
        if (!movers[index])
            return;
        const auto [position, direction, radius] = Describe(*movers[index]);
        mUnsorted[index] = {
            {position.x, position.y, position.z}, radius, {direction.x, direction.y, direction.z}, index};
        mBuckets[index] = GetBucket(GetCell(position.x), GetCell(position.y));
    };
    KZParallelFor(movers.size(), describe, cLightWorkSliceSize);

    // A counting sort. Each bucket is filled from its end, which leaves mStarts at its beginning.
    mStarts.assign(mSide * mSide + 1, 0);
    for (u32 i = 0; i < movers.size(); ++i)
        if (movers[i])
            ++mStarts[mBuckets[i]];
    std::partial_sum(mStarts.begin(), mStarts.end(), mStarts.begin());
    mEntries.resize(mStarts.back());
    // Counts of 2 and 1 have become the sums 2, 3, 3, and filling turns them into the starts 0, 2,
    // 3. Going backwards keeps the movers of a bucket in list order.
    for (auto i = static_cast<u32>(movers.size()); i-- > 0;)
        if (movers[i])
            mEntries[--mStarts[mBuckets[i]]] = mUnsorted[i];
}

void MoverGrid::PrefetchNeighbours(u32 index) const {
    const i32 x = GetCell(mUnsorted[index].mPosition[0]), y = GetCell(mUnsorted[index].mPosition[1]);
    for (i32 row = y - 1; row <= y + 1; ++row) {
        const u32 first = mStarts[GetBucket(x - 1, row)], end = mStarts[GetBucket(x + 1, row) + 1];
        if (first < end) // Otherwise they are empty, or wrap around the square's edge.
            KZPrefetch(&mEntries[first], (end - first) * sizeof(Entry));
    }
}

void MoverGrid::Step(const KZArray<PathMovementController*>& movers, f32 deltaTime) {
    Build(movers);
    mPositions.resize(movers.size());
    const auto step = [&](u32 index) {
        if (!movers[index])
            return;
        if (index + 1 < movers.size() && movers[index + 1])
            PrefetchNeighbours(index + 1);
        movers[index]->Step(deltaTime, {this, index});
        mPositions[index] = movers[index]->GetState().mPosition;
    };
    const bool isCrowd = movers.size() > cLargestSerialCrowd;
    // With the list set, See reads earlier neighbours from the movers themselves. A parallel crowd
    // must not do that, since another thread may be stepping them. For a serial crowd the slice
    // below is large enough to hold the whole list.
    mpStepped = isCrowd ? nullptr : &movers;
    KZParallelFor(movers.size(), step, isCrowd ? cParallelSliceSize : cLargestSerialCrowd);
    mpStepped = nullptr;
}
