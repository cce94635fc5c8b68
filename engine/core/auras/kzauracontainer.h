#pragma once

#include "engine/core/kzgameobject3d.h"

// Carries auras at a place in the world, for those that act on what is around them. Unseen; gone as soon as
// none of its auras has stacks left.
class KZAuraContainer : public KZGameObject3D {
public:
    KZAuraContainer();

    void FixedUpdate(f32 deltaTime) override;

    KZ_CLASS(KZAuraContainer, KZGameObject3D)
};
