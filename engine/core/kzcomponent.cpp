#include "engine/core/kzcomponent.h"

#include "engine/core/kzgameobject.h"

void KZComponent::SetOwner(KZGameObject* owner) {
    mOwner = owner;
    if (owner)
        mOwnerObjectHandle = owner->GetHandle();
}

void KZComponent::SetEnabled(bool enabled) {
    mEnabled = enabled;
    if (enabled)
        OnEnabled();
    else
        OnDisabled();
}
