#pragma once

// Four particle values that are evaluated at the same time, merged into one list of straight segments. One search
// and one multiply-add then give all four.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzparticlevalue.h"
#include "engine/math/kzvector.h"

class KZParticleCurves {
public:
    void Set(const KZParticleValue& x, const KZParticleValue& y, const KZParticleValue& z,
             const KZParticleValue& w);

    // The time must be between 0 and 1.
    KZVector4 Evaluate(f32 time) const {
        const Segment* segment = mSegments.data();
        while (time >= segment->mEnd)
            ++segment;
        return segment->mValue + segment->mSlope * (time - segment->mStart);
    }

private:
    struct Segment {
        KZVector4 mValue = {1, 1, 1, 1};
        KZVector4 mSlope;
        f32 mStart = 0.0f;
        f32 mEnd = cMaxFloat;
    };

    KZArray<Segment> mSegments = KZArray<Segment>(1); // the last one never ends
};
