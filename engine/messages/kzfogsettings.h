#pragma once

// Settings for distance fog and ground fog.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzcolor.h"

// Distances are depth-buffer values: 0 at the near plane and 1 at the far plane.
struct KZFogSettings : KZSerializable {
    KZColor mColor{1.0f, 1.0f, 1.0f, 0.5f};
    f32 mFarDistance = 1.0f;
    f32 mFarIntensity = 1.0f;
    bool mFogEnabled = false;
    f32 mNearDistance = 0.998f;
    f32 mNearIntensity = 0.0f;

    KZ_RECORD(KZFogSettings, KZSerializable, 0, 0x77EB5D29, mColor, mFarDistance, mFarIntensity, mFogEnabled,
              mNearDistance, mNearIntensity)
};

struct KZGBufferFogSettings : KZSerializable {
    f32 mBaseZ = -100.0f;
    KZColor mColor{0.6f, 0.4f, 0.2f, 1.0f};
    f32 mDensity = 0.0028f;
    bool mFogEnabled = false;
    f32 mHeightFalloff = 0.0085f;

    // This record is embedded by value, so it marks itself as registered.
    KZGBufferFogSettings() { mStateWord = cTypeHash; }

    KZ_RECORD(KZGBufferFogSettings, KZSerializable, 0, 0x13D87D5A, mBaseZ, mColor, mDensity, mFogEnabled,
              mHeightFalloff)
};
