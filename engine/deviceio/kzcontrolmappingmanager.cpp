#include "engine/deviceio/kzcontrolmappingmanager.h"

#include "engine/deviceio/kzinputbindingtable.h"

KZControlMappingManager* gpControlMappingManager = nullptr;

void KZControlMappingManager::Update(f32 /*deltaTime*/) {
    mAreBindingsShown = gpInputBindingTable->IsDown(KZBindingId::ShowBindings);
}
