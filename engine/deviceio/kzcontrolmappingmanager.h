#pragma once

#include "engine/core/kzmanager.h"

// Knows whether the player wants to see what the inputs do.
class KZControlMappingManager : public KZManager {
public:
    bool AreBindingsShown() const { return mAreBindingsShown; }
    void Update(f32 deltaTime) override;

private:
    bool mAreBindingsShown = false;

    KZ_CLASS(KZControlMappingManager, KZManager)
};

extern KZControlMappingManager* gpControlMappingManager;
