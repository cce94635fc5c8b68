#pragma once

#include "engine/core/kzcomponent.h"

class KZGameObject3D;

// Keeps its owner, usually a camera, exactly where another object is. The creator sets the target.
class CameraAttachedToObjectComponent : public KZComponent {
public:
    void SetTarget(KZGameObject3D* target);

    void Update(f32 deltaTime) override;

private:
    KZSafePtr<KZGameObject3D> mTarget;

    KZ_CLASS(CameraAttachedToObjectComponent, KZComponent)
};
