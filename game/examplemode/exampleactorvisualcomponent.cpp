/*
 * Looks up two animations by name once, then switches between them with a blend of half a second.
 * PlayAnimation can be called in every frame, since it sends a request only when the handle
 * changes.
 */
#include "game/examplemode/exampleactorvisualcomponent.h"

#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/utilities/kzcheckedcast.h"

void ExampleActorVisualComponent::PlayAnimation(KZAnimationHandle handle) {
    constexpr f32 cBlendTime = 0.5f;
    const auto* model = KZCheckedCast<KZGrannyDrawable>(GetModel());
    // The look-up has not been marked as done here, so it waits for a call that finds a model.
    if (!model)
        return;
    if (!std::exchange(mAnimationsResolved, true)) {
        const KZModelInstanceDescription* description = model->GetModelInstanceDescription();
        mChargeAnimation = description->GetAnimationBucketIndex("charge");
        mIdleAnimation = description->GetAnimationBucketIndex("idle");
        // The caller read its handle before the look-up, when it was not yet valid, so it is
        // replaced.
        handle = mIdleAnimation;
    }
    if (handle == mCurrentAnimation)
        return;
    KZGrannyAnimationController* controller = model->GetAnimationController();
    if (!KZ_ASSERT(controller, "The animation controller is NULL!"))
        return;
    const KZAnimationPlayRequest requests[] = {{.mHandle = handle, .mLoop = true}};
    controller->PlayAnimations(requests, cBlendTime);
    // Recorded only after the request, so a call that found no controller is tried again.
    mCurrentAnimation = handle;
}
