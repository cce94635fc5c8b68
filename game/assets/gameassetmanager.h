#pragma once

#include "engine/assets/kzassetmanager.h"

// The game's asset manager. It adds nothing to the engine's, but stored data refers to this class name.
class GameAssetManager : public KZAssetManager {
    KZ_CLASS(GameAssetManager, KZAssetManager)
};
