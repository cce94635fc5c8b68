#pragma once

// A parameter of a particle effect that varies over time. It interpolates linearly between up to seven
// points, and is constant before the first and after the last. Its value is 1 if it has no points or is
// disabled.

#include "engine/utilities/kztypes.h"

class KZSerializeContext;
class KZStream;

class KZParticleValue {
public:
    static constexpr u32 cMaxPoints = 7;

    f32 Evaluate(f32 time) const {
        if (mMode == 0 || mNumPoints == 0)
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
    // Returns the largest value of any point, or 0 if none is positive.
    f32 GetMaxValue() const;

    // The times must increase. A time that does not is moved to just after the previous one.
    void SetPoints(u32 count, const f32* times, const f32* values);

    // The stored form is the mode, a u8 number of points, and the time and value of each point.
    bool Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting);

    u8 mMode = 1; // 0 disables the curve. Stored files may have any other value, which is kept.

private:
    // Unused entries have the largest possible time and repeat the last value.
    f32 mTimes[cMaxPoints] = {};
    f32 mValues[cMaxPoints] = {};
    f32 mSlopes[cMaxPoints] = {}; // from each point to the next
    u8 mNumPoints = 0;
};
