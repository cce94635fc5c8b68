#pragma once

#include "engine/core/kzmanager.h"

// Holds the place and the handle of collision detection, which the game does itself, by voxels and ray tests.
class KZCollisionManager : public KZManager {
public:
    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;

    KZ_CLASS(KZCollisionManager, KZManager)
};

extern KZCollisionManager* gpCollisionManager;
