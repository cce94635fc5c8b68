#pragma once

// Finds the movers that are close enough to push each other aside. It is rebuilt before every movement step,
// in time proportional to the number of movers, and holds their positions as of that moment.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

class PathMovementController;

class MoverGrid {
public:
    static constexpr f32 cRange = 99.0f;

    void Build(const KZArray<PathMovementController*>& movers);

    // Calls the function with each mover that stood within cRange of the position.
    template <class Function>
    void ForEachNear(const KZVector3& position, const Function& function) const {
        const i32 centreX = GetCell(position.x), centreY = GetCell(position.y);
        for (i32 y = centreY - 1; y <= centreY + 1; ++y) {
            for (i32 x = centreX - 1; x <= centreX + 1; ++x) {
                const u32 bucket = GetBucket(x, y);
                for (u32 i = mStarts[bucket]; i < mStarts[bucket + 1]; ++i)
                    if ((mEntries[i].mPosition - position).LengthSquared() <= cRange * cRange)
                        function(*mEntries[i].mMover);
            }
        }
    }

private:
    struct Entry {
        KZVector3 mPosition;
        const PathMovementController* mMover;
    };

    static i32 GetCell(f32 coordinate);
    // The buckets form a square that is tiled over the ground, so nine cells side by side never share one.
    u32 GetBucket(i32 x, i32 y) const {
        return (static_cast<u32>(y) & (mSide - 1)) * mSide + (static_cast<u32>(x) & (mSide - 1));
    }

    u32 mSide = 0;           // a power of two
    KZArray<u32> mStarts;    // where each bucket begins in mEntries, and where the last one ends
    KZArray<Entry> mEntries; // sorted by bucket
};
