#pragma once

// Adds up what several auras make of one property:
//     KZAuraPropertySum sum{KZAuraProperty::RangeMax};
//     sum.Add(*aura, stacks);
//     const f32 range = sum.ApplyTo(description.mMaximumRange);

#include "engine/core/auras/kzauradescription.h"
#include "engine/math/kzvector.h"

struct KZAuraPropertySum {
    KZAuraProperty mProperty;
    f32 mFlat = 0.0f;
    f32 mFactor = 1.0f;

    void Add(const KZAuraDescription& aura, f32 stacks) {
        for (const KZAuraPersistentEffectDescription& effect : aura.mPersistentEffects)
            if (effect.mPropertyType == mProperty) {
                mFlat += effect.mValueFlat * stacks;
                mFactor += (effect.mValueRatio - 1.0f) * stacks;
            }
    }

    f32 ApplyTo(f32 baseValue) const { return (mFlat + baseValue) * KZClamp(mFactor, 0.0f, cMaxFloat); }
};
