#pragma once

// Base class for the engine's managers. The game manager creates one of each, and initialises, updates and
// shuts them down in a fixed order.
//
// An override of Initialize must call KZManager::Initialize first and StartLoad last, because the program
// cannot end until every manager has loaded. The class also needs `using KZManager::Initialize;`, because the
// name is overloaded.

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
    KZKeyboardHandler* mKeyboardHandler = nullptr;
    KZMouseHandler* mMouseHandler = nullptr;
    KZGamepadHandler* mGamepadHandler = nullptr;
};

class KZManager : public KZAssetLoader {
public:
    using KZAssetLoader::Initialize;
    // Returns the type hash on success. Returning 0 ends the program with an error message.
    virtual u32 Initialize(const KZManagerInitParams* params);
    virtual void Reset() {}

    // Each frame, the Update job runs zero or more fixed steps of 0.03 s and then one Update.
    virtual void FixedUpdate(f32 /*deltaTime*/) {}
    virtual void Update(f32 /*deltaTime*/) {}
    // Runs in its own job, in parallel with other jobs.
    virtual void AsyncUpdate(f32 /*deltaTime*/) {}

    // Unregisters the manager from the object manager and ends its subscriptions.
    virtual void Shutdown();
    bool IsShutDown() const { return mIsShutDown; }

private:
    bool mIsShutDown = false;

    KZ_CLASS(KZManager, KZAssetLoader)
};
