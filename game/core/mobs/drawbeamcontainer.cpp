#include "game/core/mobs/drawbeamcontainer.h"

#include "engine/core/kzobjectmanager.h"
#include "game/core/mobs/behavior.h"

bool DrawBeamContainer::Initialize(DrawBeamBehaviorDescription* description) {
    mDrawBeamBehavior = AddComponent<DrawBeamBehavior>();
    if (mDrawBeamBehavior)
        mDrawBeamBehavior->Initialize(description);
    return true;
}

void DrawBeamContainer::FixedUpdate(f32 deltaTime) {
    KZGameObject3D::FixedUpdate(deltaTime);
    if (!mDrawBeamBehavior || !mDrawBeamBehavior->IsBeamVisible())
        gpObjectManager->AddToDeleteList(this);
}
