#include "engine/core/auras/kzauracontainer.h"

#include "engine/core/kzobjectmanager.h"

KZAuraContainer::KZAuraContainer() {
    GetAuraPropertyBag().mTargetMask = KZAuraFlags::AuraContainers;
}

KZAuraContainer::~KZAuraContainer() {
    sAll.erase(mPlace);
}

void KZAuraContainer::FixedUpdate(f32 deltaTime) {
    FixedUpdateComponents(deltaTime);
    KZAuraPropertyBag& auras = GetAuraPropertyBag();
    auras.Update(deltaTime);
    if (!auras.HasStacks()) {
        auras.RemoveAllAuras();
        gpObjectManager->AddToDeleteList(this);
    }
}
