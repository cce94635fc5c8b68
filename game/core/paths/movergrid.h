#pragma once

// Steps a crowd of movers, and finds for each the others that are close enough to push it aside.
//
// They step one after the other, so a mover sees its earlier neighbours after their step, and the later ones before
// it. Only in a crowd of more than a thousand do all step at once, in a parallel-for. Each then sees all of its
// neighbours before their step.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

#include <cstring>
#include <span>
#include <utility>

class PathMovementController;

class MoverGrid {
public:
    static constexpr f32 cRange = 99.0f;

    struct Neighbour {
        KZVector3 mPosition;
        KZVector3 mDirection;
        f32 mCollisionRadius;
    };

    // The list may hold null entries.
    void Step(const KZArray<PathMovementController*>& movers, f32 deltaTime);
    // Of the mover with this index in the list, after the step.
    const KZVector3& GetPosition(u32 index) const { return mPositions[index]; }

    // For the mover that is taking its step: calls the function with each other one that stood within cRange of
    // the position when the crowd's step began.
    template <class Function>
    void ForEachNear(u32 index, const KZVector3& position, const Function& function) const {
        const i32 centreX = GetCell(position.x), centreY = GetCell(position.y);
        // The entries are written unconditionally and counted only if they match, because a branch for each would
        // be mispredicted too often.
        const Entry* near[cBatchSize];
        u32 count = 0;
        const auto report = [&] {
            for (const Entry* entry : std::span(near, std::exchange(count, 0)))
                function(See(*entry, index, position));
        };
        for (i32 y = centreY - 1; y <= centreY + 1; ++y) {
            for (i32 x = centreX - 1; x <= centreX + 1; ++x) {
                const u32 bucket = GetBucket(x, y);
                for (u32 i = mStarts[bucket]; i < mStarts[bucket + 1]; ++i) {
                    const Entry& entry = mEntries[i];
                    near[count] = &entry;
                    count += ((Entry::Load(entry.mPosition) - position).LengthSquared() <= cRange * cRange) &
                             (entry.mIndex != index);
                    if (count == cBatchSize)
                        report();
                }
            }
        }
        report();
    }

private:
    static constexpr u32 cBatchSize = 64;

    // A mover before the step. Every thread reads all of these, so they are kept small.
    struct alignas(32) Entry {
        f32 mPosition[3];
        f32 mCollisionRadius;
        f32 mDirection[3];
        u32 mIndex;

        // Reads one of the vectors together with the member behind it, which takes a single instruction.
        static KZVector3 Load(const f32* vector) {
            using Bits [[gnu::vector_size(16)]] = u32;
            Bits bits;
            std::memcpy(&bits, vector, sizeof bits);
            return std::bit_cast<KZVector3>(bits & Bits{~0u, ~0u, ~0u, 0});
        }
    };

    // Returns the neighbour as the mover with this index and position sees it.
    Neighbour See(const Entry& entry, u32 index, const KZVector3& position) const {
        if (mpStepped && entry.mIndex < index)
            return Describe(*(*mpStepped)[entry.mIndex]);
        Neighbour seen = {Entry::Load(entry.mPosition), Entry::Load(entry.mDirection),
                          entry.mCollisionRadius};
        // Two movers that step at once from the very same place would never part, so one sees the other aside.
        if (seen.mPosition == position && entry.mIndex < index)
            seen.mPosition += KZVector3(seen.mDirection.y, -seen.mDirection.x, 0.0f);
        return seen;
    }

    static Neighbour Describe(const PathMovementController& mover);
    static i32 GetCell(f32 coordinate);
    // The buckets form a square that is tiled over the ground, so nine cells side by side never share one.
    u32 GetBucket(i32 x, i32 y) const {
        return (static_cast<u32>(y) & (mSide - 1)) * mSide + (static_cast<u32>(x) & (mSide - 1));
    }
    void Build(const KZArray<PathMovementController*>& movers);
    void PrefetchNeighbours(u32 index) const;

    u32 mSide = 0; // a power of two
    // The list, while its movers step one after the other.
    const KZArray<PathMovementController*>* mpStepped = nullptr;
    KZArray<KZVector3> mPositions; // These three are in the order of the list.
    KZArray<Entry> mUnsorted;
    KZArray<u32> mBuckets;
    KZArray<u32> mStarts;    // where each bucket begins in mEntries, and where the last one ends
    KZArray<Entry> mEntries; // sorted by bucket
};
