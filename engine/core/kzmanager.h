#pragma once

// The base of the engine's managers: one of each, made, started, updated and shut down by the game manager,
// in its order.
//
// A manager that overrides Initialize calls KZManager's first and StartLoad last: the program ends only once
// every manager has loaded. It also needs `using KZManager::Initialize;`, since two operations have the name.

#include "engine/assets/kzassetloader.h"

class KZGamepadHandler;
class KZKeyboardHandler;
class KZMouseHandler;
namespace host::window {
class Window;
}

struct KZManagerInitParams {
    host::window::Window* mWindow = nullptr;
    i32 mRenderWidth = 0;
    i32 mRenderHeight = 0;
    bool mExclusiveMouse = false;
    KZKeyboardHandler* mKeyboardHandler = nullptr;
    KZMouseHandler* mMouseHandler = nullptr;
    KZGamepadHandler* mGamepadHandler = nullptr;
};

class KZManager : public KZAssetLoader {
public:
    using KZAssetLoader::Initialize;
    // Gives the type hash, or 0 when the manager cannot work: then the program ends with a message.
    virtual u32 Initialize(const KZManagerInitParams* params);
    virtual void Reset() {}

    // In the Update job: any number of steps of 0.03 s, then one Update, every frame.
    virtual void FixedUpdate(f32 /*deltaTime*/) {}
    virtual void Update(f32 /*deltaTime*/) {}
    // In a job of its own, beside other jobs.
    virtual void AsyncUpdate(f32 /*deltaTime*/) {}

    // Takes the manager out of the object manager's books and ends its subscriptions.
    virtual void Shutdown();
    bool IsShutDown() const { return mIsShutDown; }

private:
    bool mIsShutDown = false;

    KZ_CLASS(KZManager, KZAssetLoader)
};
