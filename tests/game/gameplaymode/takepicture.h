#pragma once

#include "engine/assets/kzassetmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/threads/kzjobqueue.h"
#include "tests/game/graphics/picture.h"
#include "tests/play/gamedriver.h"

// Draws the running game, and also passes the picture to ShowPicture.
inline GameScript TakePicture(std::string name, Picture* picture) {
    gpGraphicsManager->SetDrawingEnabled(true);
    co_await Frames(1);
    // Some textures are only requested when they are drawn for the first time.
    co_await Until([] { return gpAssetManager->IsIdle(); });
    co_await Frames(2);
    const auto read = [](void* target, void*) { *static_cast<Picture*>(target) = ReadBackBuffer(); };
    gpJobQueue->AddJobToThread(cRenderThreadType, read, picture, nullptr);
    co_await Frames(1);
    gpGraphicsManager->SetDrawingEnabled(false);
    ShowPicture(name, *picture);
}
