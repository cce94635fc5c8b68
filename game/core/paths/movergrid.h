#pragma once

// Steps a crowd of movers, and finds for each the others that are close enough to push it aside.
//
// They step one after the other, so a mover sees its earlier neighbours after their step, and the later ones before
// it. Only in a crowd of more than a thousand do all step at once, in a parallel-for. Each then sees all of its
// neighbours before their step.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"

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
        for (i32 y = centreY - 1; y <= centreY + 1; ++y) {
            for (i32 x = centreX - 1; x <= centreX + 1; ++x) {
                const u32 bucket = GetBucket(x, y);
                for (u32 i = mStarts[bucket]; i < mStarts[bucket + 1]; ++i) {
                    const Entry& entry = mEntries[i];
                    const f32 squaredDistance = (entry.GetPosition() - position).LengthSquared();
                    if (squaredDistance > cRange * cRange || entry.mIndex == index)
                        continue;
                    if (entry.mIndex < index && mpStepped)
                        function(Describe(*(*mpStepped)[entry.mIndex]));
                    else
                        function(entry.Unpack(entry.mIndex < index && squaredDistance == 0.0f));
                }
            }
        }
    }

private:
    // A mover before the step. Every thread reads all of these, so they are kept small.
    struct Entry {
        f32 mPosition[3], mDirection[3];
        f32 mCollisionRadius;
        u32 mIndex;

        KZVector3 GetPosition() const { return {mPosition[0], mPosition[1], mPosition[2]}; }
        // Two movers in the very same place would never part, so one sees the other a little to the side.
        Neighbour Unpack(bool isShifted) const {
            const KZVector3 direction(mDirection[0], mDirection[1], mDirection[2]);
            return {isShifted ? GetPosition() + KZVector3(direction.y, -direction.x, 0.0f) : GetPosition(),
                    direction, mCollisionRadius};
        }
    };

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
