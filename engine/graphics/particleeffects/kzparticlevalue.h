#pragma once

// A parameter of a particle effect over time: lines through up to seven points, constant before the first and
// after the last. Without points, or switched off, it is 1. It keeps the lines and not the points, since
// particles evaluate it in every frame.

#include "engine/core/kztypes.h"

class KZSerializeContext;
class KZStream;

class KZParticleValue {
public:
    static constexpr u32 cMaxPoints = 7;

    f32 Evaluate(f32 time) const {
        if (!mEnabled || mNumPoints == 0)
            return 1.0f;
        u32 segment = 0;
        while (segment < cMaxPoints && mEndTimes[segment] <= time)
            ++segment;
        return mSlopes[segment] * time + mIntercepts[segment];
    }

    u32 GetNumPoints() const { return mNumPoints; }
    f32 GetTimeAtPoint(u32 point) const { return mEndTimes[point]; }
    f32 GetValueAtPoint(u32 point) const;
    // Of all points; 0 when there is none above it.
    f32 GetMaxValue() const;

    // The times must increase; one that does not is moved just behind the one before it.
    void SetPoints(u32 count, const f32* times, const f32* values);

    // u8 enabled, u8 number of points, then time and value of each.
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);

    bool mEnabled = true;

private:
    // Segment i ends at point i; the last one never ends.
    f32 mSlopes[cMaxPoints + 1] = {};
    f32 mIntercepts[cMaxPoints + 1] = {};
    f32 mEndTimes[cMaxPoints] = {};
    u8 mNumPoints = 0;
};
