#pragma once

#include "engine/core/kzmanager.h"

// A placeholder manager for collision detection. The game detects collisions itself, with voxels and ray
// tests.
class KZCollisionManager : public KZManager {
public:
    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;

    KZ_CLASS(KZCollisionManager, KZManager)
};

extern KZCollisionManager* gpCollisionManager;
