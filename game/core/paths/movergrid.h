#pragma once

// Steps a crowd of movers, and finds for each the others that are close enough to push it aside.
//
// The result is that of stepping them one after the other: a mover sees its earlier neighbours after their step, and
// the later ones before it. A large crowd is nevertheless stepped in a parallel-for, in which a mover waits for its
// earlier neighbours only.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

#include <atomic>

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
    const KZVector3& GetPosition(u32 index) const { return mMovers[index].mAfter.mPosition; }

    // For the mover that is taking its step: calls the function with each other one that stood within cRange of
    // the position when the crowd's step began.
    template <class Function>
    void ForEachNear(u32 index, const KZVector3& position, const Function& function) const {
        const i32 centreX = GetCell(position.x), centreY = GetCell(position.y);
        for (i32 y = centreY - 1; y <= centreY + 1; ++y) {
            for (i32 x = centreX - 1; x <= centreX + 1; ++x) {
                const u32 bucket = GetBucket(x, y);
                for (u32 i = mStarts[bucket]; i < mStarts[bucket + 1]; ++i) {
                    const Entry& entry = mEntries[i];
                    if ((entry.mBefore.mPosition - position).LengthSquared() <= cRange * cRange &&
                        entry.mIndex != index)
                        function(entry.mIndex < index ? WaitForStep(entry.mIndex) : entry.mBefore);
                }
            }
        }
    }

private:
    struct Entry {
        Neighbour mBefore;
        u32 mIndex;
    };
    struct alignas(64) Mover {
        Neighbour mAfter; // Until it has stepped, this holds its state before the step.
        u32 mBucket;
        mutable bool mHasStepped;
    };

    static i32 GetCell(f32 coordinate);
    // The buckets form a square that is tiled over the ground, so nine cells side by side never share one.
    u32 GetBucket(i32 x, i32 y) const {
        return (static_cast<u32>(y) & (mSide - 1)) * mSide + (static_cast<u32>(x) & (mSide - 1));
    }
    void Build(const KZArray<PathMovementController*>& movers);
    const Neighbour& WaitForStep(u32 index) const;

    u32 mSide = 0;           // a power of two
    KZArray<Mover> mMovers;  // in the order of the list
    KZArray<u32> mStarts;    // where each bucket begins in mEntries, and where the last one ends
    KZArray<Entry> mEntries; // sorted by bucket
};
