#pragma once

// The functions and settings through which the engine starts and runs this game.

#include "engine/core/kzgamemanager.h"

class Vorlune : public KZGame {
public:
    KZGraphicsManager* CreateGraphicsManager() override;
    KZAssetManager* CreateAssetManager() override;
    KZApplicationMode* CreateMode(KZApplicationModeId id) override;
    void InitializeSystems(const KZManagerInitParams* params) override;
    void ShutdownSystems() override;
};
