#include "game/core/paths/movergrid.h"

#include "game/core/paths/pathmovementcontroller.h"

#include <numeric>

namespace {

constexpr f32 cCellSize = 100.0f;
constexpr f32 cFarthestCell = 1e6f;
constexpr u32 cSmallestSide = 16;

static_assert(cCellSize >= MoverGrid::cRange);

} // namespace

i32 MoverGrid::GetCell(f32 coordinate) {
    const f32 cell = std::floor(coordinate / cCellSize);
    return std::abs(cell) <= cFarthestCell ? static_cast<i32>(cell) : 0;
}

void MoverGrid::Build(const KZArray<PathMovementController*>& movers) {
    mSide = cSmallestSide;
    while (mSide * mSide < 2 * movers.size())
        mSide *= 2;

    KZArray<Entry> unsorted;
    unsorted.reserve(movers.size());
    for (const PathMovementController* mover : movers)
        unsorted.push_back({mover->GetState().mPosition, mover});
    const auto getBucket = [this](const Entry& entry) {
        return GetBucket(GetCell(entry.mPosition.x), GetCell(entry.mPosition.y));
    };

    // A counting sort. Each bucket is filled from its end, which leaves mStarts at its beginning.
    mStarts.assign(mSide * mSide + 1, 0);
    for (const Entry& entry : unsorted)
        ++mStarts[getBucket(entry)];
    std::partial_sum(mStarts.begin(), mStarts.end(), mStarts.begin());
    mEntries.resize(unsorted.size());
    for (auto entry = unsorted.rbegin(); entry != unsorted.rend(); ++entry)
        mEntries[--mStarts[getBucket(*entry)]] = *entry;
}
