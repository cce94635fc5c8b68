#include "engine/graphics/particleeffects/kzparticlecurves.h"

#include <algorithm>

void KZParticleCurves::Set(const KZParticleValue& x, const KZParticleValue& y, const KZParticleValue& z,
                           const KZParticleValue& w) {
    KZSet<f32> times = {0.0f, 1.0f};
    for (const KZParticleValue* value : {&x, &y, &z, &w}) {
        for (u32 point = 0; point < value->GetNumPoints(); ++point) {
            if (const f32 time = value->GetTimeAtPoint(point); time > 0.0f && time < 1.0f)
                times.insert(time);
        }
    }
    mSegments.clear();
    for (const f32 time : times) {
        const KZVector4 value(x.Evaluate(time), y.Evaluate(time), z.Evaluate(time), w.Evaluate(time));
        if (!mSegments.empty()) {
            Segment& previous = mSegments.back();
            previous.mSlope = (value - previous.mValue) / (time - previous.mStart);
            previous.mEnd = time;
        }
        mSegments.push_back({value, {}, time});
    }
}
