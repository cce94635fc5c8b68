#pragma once

// The example actor's model, which blends between its animations "idle" and "charge".

#include "engine/graphics/kzvisualcomponent.h"
#include "engine/graphics/models/kzmodelinstancedescription.h"

class ExampleActorVisualComponent : public KZSimpleVisualComponent {
public:
    // Loops the animation, unless it is playing already. The first call only looks up the two handles below and
    // plays "idle".
    void PlayAnimation(KZAnimationHandle handle);

    KZAnimationHandle mChargeAnimation = cNoAnimation;
    KZAnimationHandle mIdleAnimation = cNoAnimation;

private:
    KZAnimationHandle mCurrentAnimation = cNoAnimation;
    bool mAnimationsResolved = false;

    KZ_CLASS(ExampleActorVisualComponent, KZSimpleVisualComponent)
};
