#pragma once

#include "engine/core/kzmanager.h"

// Tracks whether the player wants the input bindings to be shown.
class KZControlMappingManager : public KZManager {
public:
    bool AreBindingsShown() const { return mAreBindingsShown; }
    void Update(f32 deltaTime) override;

private:
    bool mAreBindingsShown = false;

    KZ_CLASS(KZControlMappingManager, KZManager)
};

extern KZControlMappingManager* gpControlMappingManager;
