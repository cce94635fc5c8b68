#pragma once

#include "engine/assets/kzassetmanager.h"

// The engine's asset manager under the name that the game's data know it by.
class GameAssetManager : public KZAssetManager {
    KZ_CLASS(GameAssetManager, KZAssetManager)
};
