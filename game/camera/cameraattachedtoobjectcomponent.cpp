#include "game/camera/cameraattachedtoobjectcomponent.h"

#include "engine/core/kzgameobject3d.h"
#include "engine/utilities/kzcheckedcast.h"

void CameraAttachedToObjectComponent::SetTarget(KZGameObject3D* target) {
    mTarget = target;
}

void CameraAttachedToObjectComponent::Update(f32 /*deltaTime*/) {
    auto* owner = KZCheckedCast<KZGameObject3D>(GetOwner());
    if (KZ_ASSERT(mTarget, "Target should not be null") && owner)
        mTarget->GetPlacement(owner->GetWorldPlacement());
}
