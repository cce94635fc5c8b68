#pragma once

// One of the program's top-level states: menu, game, editor and so on. All live from start to end; the
// current one gets the frame's updates and the player's input.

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
    // In the End Frame job, where nothing runs beside it.
    virtual void EndFrame() {}

    // Becoming the current mode, and giving way to another one, both at the end of a frame.
    virtual void Activate();
    virtual void Deactivate();
    bool IsActive() const { return mIsActive; }

    // From the game's input layer: buttons and keys by their code, gestures, then once a frame for each
    // player whom no screen holds, and once for all. True means that the event is used up.
    virtual bool OnButtonEvent(u32 /*player*/, u32 /*code*/, bool /*pressed*/) { return false; }
    virtual bool OnGestureEvent(const KZGestureEvent& /*gesture*/) { return false; }
    virtual void OnPointerEvent(u32 /*player*/) {}
    virtual bool QueryPointer() { return false; }

    // From the network game: whether the mode is ready for a lobby and takes part in the exchange of state,
    // and that exchange itself.
    virtual bool QueryLobby() { return false; }
    virtual bool QueryNetworkGame() { return false; }
    virtual bool OnNetworkEvent(KZMessageData_NetworkGameState* /*state*/) { return false; }
    virtual void OnNetworkObjectsOutOfSync(KZMessageData_NetworkGameState* /*state*/) {}

    // Whether it plays a mission that is made for two players on one machine.
    virtual bool IsMissionForTwoPlayers() const { return false; }

    // From the editing tool: a command with the text behind it, and all words of its line. The reply goes
    // back to the tool unless it is empty.
    virtual KZString HandleDebugCommand(const KZString& /*command*/, const KZString& /*parameters*/,
                                        const KZArray<KZString>& /*words*/) {
        return KZString();
    }

    // On the main thread, once for each turn of the window loop.
    virtual void MainThreadUpdate() {}

private:
    f64 mLoadStartTime = 0.0;
    bool mIsActive = false;

    KZ_CLASS(KZApplicationMode, KZAssetLoader)
};
