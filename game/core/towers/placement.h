#pragma once

#include "engine/core/kzgameobject3d.h"

// Moves an object, and keeps it there when its placement is next taken from its parent's.
inline void SetPositionOnParent(KZGameObject3D* object, const KZVector3& position) {
    object->SetPosition(position);
    if (const KZGameObject3D* parent = object->GetParent()) {
        KZPlacement& local = object->GetLocalPlacement();
        local = KZPlacement();
        local.mPosition = position - parent->GetWorldPlacement().mPosition;
        local.UpdateMatrix();
    }
}
