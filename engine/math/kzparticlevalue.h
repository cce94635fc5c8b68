#pragma once

// A parameter of a particle effect over time: lines through up to seven points, constant before the first and
// after the last. Without points, or switched off, it is 1.

#include "engine/utilities/kztypes.h"

class KZSerializeContext;
class KZStream;

class KZParticleValue {
public:
    static constexpr u32 cMaxPoints = 7;

    f32 Evaluate(f32 time) const {
        if (!mEnabled || mNumPoints == 0)
            return 1.0f;
        if (time < mTimes[0])
            return mValues[0];
        u32 point = 0;
        while (point + 1 < cMaxPoints && mTimes[point + 1] <= time)
            ++point;
        return mValues[point] + mSlopes[point] * (time - mTimes[point]);
    }

    u32 GetNumPoints() const { return mNumPoints; }
    f32 GetTimeAtPoint(u32 point) const { return mTimes[point]; }
    f32 GetValueAtPoint(u32 point) const;
    // Of all points; 0 when there is none above it.
    f32 GetMaxValue() const;

    // The times must increase; one that does not is moved just behind the one before it.
    void SetPoints(u32 count, const f32* times, const f32* values);

    // u8 enabled, u8 number of points, then time and value of each.
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);

    bool mEnabled = true;

private:
    // Behind the last point the times never come and the value stays.
    f32 mTimes[cMaxPoints] = {};
    f32 mValues[cMaxPoints] = {};
    f32 mSlopes[cMaxPoints] = {}; // from each point to the next
    u8 mNumPoints = 0;
};
