#pragma once

// Behaviours of mobs. The class of a description chooses the component that the mob makes for it.

#include "engine/core/auras/kzauradescription.h"
#include "engine/fileio/kzrecord.h"
#include "game/core/descriptions/describedclass.h"

struct BehaviorDescription : KZSerializable {
    // Returns the class of the component that is created for this description.
    const KZClassType* GetComponentClassType() const { return FindDescribedClass(*this); }

    KZ_RECORD(BehaviorDescription, KZSerializable, 0, 0x15D7DE5B)
};

struct RegenerateBehaviorDescription : BehaviorDescription {
    KZArray<KZOwned<KZAuraReference>> mBehaviorAuras;
    f32 mCoolDown = 0.0f;

    KZ_RECORD(RegenerateBehaviorDescription, BehaviorDescription, 0, 0x6BFA341E, mBehaviorAuras, mCoolDown)
};

struct ChargeBehaviorDescription : BehaviorDescription {
    KZArray<KZOwned<KZAuraReference>> mBehaviorAuras;
    f32 mDegreesOfTolerance = 0.0f;
    f32 mTimeBeforeStacking = 0.0f;

    KZ_RECORD(ChargeBehaviorDescription, BehaviorDescription, 0, 0x540A3554, mBehaviorAuras,
              mDegreesOfTolerance, mTimeBeforeStacking)
};

struct DrawBeamBehaviorDescription : BehaviorDescription {
    f32 mBeamIntensity = 0.0f;
    KZString mBeamTexture;
    f32 mBeamTextureCycleDistance = 0.0f;
    f32 mBeamVerticalOffsetSpeedMultiplier = 0.0f;
    f32 mBeamWidth = 0.0f;
    f32 mDisplayTime = 0.0f;
    f32 mDistanceAboveTarget = 0.0f;

    KZ_RECORD(DrawBeamBehaviorDescription, BehaviorDescription, 2, 0xA36515C8, mBeamIntensity, mBeamTexture,
              mBeamTextureCycleDistance, mBeamVerticalOffsetSpeedMultiplier, mBeamWidth, mDisplayTime,
              mDistanceAboveTarget)
};
