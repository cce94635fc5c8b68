#pragma once

// Shows one beam at a place in the world, and deletes itself when the beam has gone out.

#include "engine/core/kzgameobject3d.h"

class DrawBeamBehavior;
struct DrawBeamBehaviorDescription;

class DrawBeamContainer : public KZGameObject3D {
public:
    using KZGameObject3D::Initialize;
    bool Initialize(DrawBeamBehaviorDescription* description);

    void FixedUpdate(f32 deltaTime) override;

private:
    DrawBeamBehavior* mDrawBeamBehavior = nullptr;

    KZ_CLASS(DrawBeamContainer, KZGameObject3D)
};
