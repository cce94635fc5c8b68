#pragma once

// Base class for the program's top-level states, such as the menu, the game and the editor. All modes exist
// from start-up to shutdown. The current mode receives the frame's updates and the player's input.

#include "engine/assets/kzassetloader.h"

struct KZMessageData_NetworkGameState;
struct KZGestureEvent;

enum class KZApplicationModeId : u32 { Menu, AssetView, Editor, Gameplay, Example, Launcher, Tool };
constexpr u32 cNumApplicationModes = 7;

class KZApplicationMode : public KZAssetLoader {
public:
    void StartLoad() override;
    void OnLoadComplete() override;

    virtual void Shutdown() {}
    virtual void Reset() {}
    virtual void FixedUpdate(f32 /*deltaTime*/) {}
    // Queues the job that runs AsyncUpdate.
    virtual void Update(f32 deltaTime);
    virtual void AsyncUpdate(f32 /*deltaTime*/) { DoAsyncUpdate(); }
    virtual void DoAsyncUpdate() {}
    // Runs in the End Frame job, while no other job is running.
    virtual void EndFrame() {}

    // These are called at the end of a frame, when the mode becomes or stops being the current one.
    virtual void Activate();
    virtual void Deactivate();
    bool IsActive() const { return mIsActive; }

    // The game's input layer calls these for buttons and keys, then for gestures. Once per frame it also
    // calls OnPointerEvent for each player whose input no screen has captured, and then QueryPointer.
    // Returning true consumes the event.
    virtual bool OnButtonEvent(u32 /*player*/, u32 /*code*/, bool /*pressed*/) { return false; }
    virtual bool OnGestureEvent(const KZGestureEvent& /*gesture*/) { return false; }
    virtual void OnPointerEvent(u32 /*player*/) {}
    virtual bool QueryPointer() { return false; }

    // The network game calls these to ask whether the mode is ready for a lobby and whether it exchanges game
    // state, and to carry out that exchange.
    virtual bool QueryLobby() { return false; }
    virtual bool QueryNetworkGame() { return false; }
    virtual bool OnNetworkEvent(KZMessageData_NetworkGameState* /*state*/) { return false; }
    virtual void OnNetworkObjectsOutOfSync(KZMessageData_NetworkGameState* /*state*/) {}

    // Returns true while the mode plays a mission for two players on one machine.
    virtual bool IsMissionForTwoPlayers() const { return false; }

    // Handles a command from the editing tool. It receives the command, the text after it, and all words of
    // the line. The returned text is sent to the tool unless it is empty.
    virtual KZString HandleDebugCommand(const KZString& /*command*/, const KZString& /*parameters*/,
                                        const KZArray<KZString>& /*words*/) {
        return KZString();
    }

    // Runs on the main thread, once for each iteration of the window loop.
    virtual void MainThreadUpdate() {}
    // Runs on the main thread when the user closes the window, and ends the program.
    virtual void OnWindowClose();

private:
    f64 mLoadStartTime = 0.0;
    bool mIsActive = false;

    KZ_CLASS(KZApplicationMode, KZAssetLoader)
};
