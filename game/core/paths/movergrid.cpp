#include "game/core/paths/movergrid.h"

#include "engine/threads/kzparallelfor.h"
#include "game/core/paths/pathmovementcontroller.h"

#include <numeric>
#include <thread>

namespace {

constexpr f32 cCellSize = 100.0f;
constexpr f32 cFarthestCell = 1e6f;
constexpr u32 cSmallestSide = 16;
// The fewer movers are under way at once, the less they wait for each other. A small crowd mostly walks in file,
// where each mover would wait for the one before.
constexpr u32 cMoversPerSlice = 16;
constexpr u32 cSmallestParallelCrowd = 1024;

static_assert(cCellSize >= MoverGrid::cRange);

MoverGrid::Neighbour Describe(const PathMovementController& mover) {
    return {mover.GetState().mPosition, mover.GetState().mDirection, mover.GetCollisionRadius()};
}

} // namespace

i32 MoverGrid::GetCell(f32 coordinate) {
    const f32 cell = std::floor(coordinate / cCellSize);
    return std::abs(cell) <= cFarthestCell ? static_cast<i32>(cell) : 0;
}

void MoverGrid::Build(const KZArray<PathMovementController*>& movers) {
    mSide = cSmallestSide;
    while (mSide * mSide < 2 * movers.size())
        mSide *= 2;

    mMovers.resize(movers.size());
    const auto describe = [&](u32 index) {
        if (!movers[index])
            return;
        const Neighbour state = Describe(*movers[index]);
        mMovers[index] = {state, GetBucket(GetCell(state.mPosition.x), GetCell(state.mPosition.y)), false};
    };
    KZParallelFor(movers.size(), describe, cLightWorkSliceSize);

    // A counting sort. Each bucket is filled from its end, which leaves mStarts at its beginning.
    mStarts.assign(mSide * mSide + 1, 0);
    for (u32 i = 0; i < movers.size(); ++i)
        if (movers[i])
            ++mStarts[mMovers[i].mBucket];
    std::partial_sum(mStarts.begin(), mStarts.end(), mStarts.begin());
    mEntries.resize(mStarts.back());
    for (auto i = static_cast<u32>(movers.size()); i-- > 0;)
        if (movers[i])
            mEntries[--mStarts[mMovers[i].mBucket]] = {mMovers[i].mAfter, i};
}

void MoverGrid::Step(const KZArray<PathMovementController*>& movers, f32 deltaTime) {
    Build(movers);
    const auto step = [&](u32 index) {
        if (!movers[index])
            return;
        movers[index]->Step(deltaTime, {this, index});
        mMovers[index].mAfter = Describe(*movers[index]);
        std::atomic_ref(mMovers[index].mHasStepped).store(true, std::memory_order_release);
    };
    KZParallelFor(movers.size(), step,
                  movers.size() < cSmallestParallelCrowd ? cSmallestParallelCrowd : cMoversPerSlice);
}

// Slices are begun in order, so some thread is at work on every earlier mover, and the earliest never waits.
const MoverGrid::Neighbour& MoverGrid::WaitForStep(u32 index) const {
    constexpr u32 cNumSpins = 20000;
    const Mover& mover = mMovers[index];
    for (u32 spins = 0; !std::atomic_ref(mover.mHasStepped).load(std::memory_order_acquire); ++spins)
        if (spins >= cNumSpins)
            std::this_thread::yield();
    return mover.mAfter;
}
