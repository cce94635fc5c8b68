/*
 * Keeps a limited number of points over time, with a slope for each segment between them.
 * SetPoints establishes the rules for the arrays, and Serialize passes loaded points through it so
 * that they obey the same rules.
 */
#include "engine/math/kzparticlevalue.h"

#include "engine/fileio/kzserialize.h"
#include "engine/math/kzvector.h"

#include <algorithm>
#include <cmath>

f32 KZParticleValue::GetValueAtPoint(u32 point) const {
    if (!KZ_ASSERT(point < mNumPoints, "GetValueAtPoint called with an index that is out of range!"))
        return 1.0f;
    // In mode 0 every point counts as 1, whatever is stored.
    return mMode != 0 ? mValues[point] : 1.0f;
}

f32 KZParticleValue::GetMaxValue() const {
    // Starting at 0 means that an empty or wholly negative curve gives 0.
    f32 max = 0.0f;
    for (u32 i = 0; i < mNumPoints; ++i)
        max = std::max(max, GetValueAtPoint(i));
    return max;
}

void KZParticleValue::SetPoints(u32 count, const f32* times, const f32* values) {
    mNumPoints = static_cast<u8>(std::min(count, cMaxPoints));
    // Unused entries get the largest time, the last value and slope 0.
    std::ranges::fill(mTimes, cMaxFloat);
    std::ranges::fill(mValues, mNumPoints ? values[mNumPoints - 1] : 0.0f);
    std::ranges::fill(mSlopes, 0.0f);
    if (mNumPoints < 2)
        return;

    mTimes[0] = times[0];
    mValues[0] = values[0];
    for (u32 i = 1; i < mNumPoints; ++i) {
        const f32 previous = mTimes[i - 1];
        // Times must strictly rise, or the slope would divide by zero. Times 1 and 1 become 1 and
        // 1.0001. For large times, where adding 0.0001 changes nothing, nextafter supplies the
        // step.
        mTimes[i] = times[i] > previous ? times[i]
                                        : std::max(previous + 0.0001f, std::nextafter(previous, cMaxFloat));
        mValues[i] = values[i];
        mSlopes[i - 1] = (values[i] - values[i - 1]) / (mTimes[i] - previous);
    }
}

bool KZParticleValue::Serialize(KZSerializeContext* context, KZStream* stream, bool isWriting) {
    u8 count = mNumPoints;
    bool ok =
        KZSerialize(context, stream, isWriting, &mMode) && KZSerialize(context, stream, isWriting, &count);
    KZ_ASSERT(count <= cMaxPoints, "We can't load more than %d points (we tried to load %d)", cMaxPoints,
              count);

    // A u8 count always fits in 256 entries. Surplus points are still read, which keeps the stream
    // position right, and SetPoints then drops them.
    f32 times[256], values[256];
    for (u32 i = 0; ok && i < count; ++i) {
        if (isWriting) {
            times[i] = GetTimeAtPoint(i);
            values[i] = GetValueAtPoint(i);
        }
        ok = KZSerialize(context, stream, isWriting, &times[i]) &&
             KZSerialize(context, stream, isWriting, &values[i]);
    }
    if (ok && !isWriting)
        SetPoints(count, times, values);
    return KZ_ASSERT(ok, "Failed to serialize the Particle Value");
}
