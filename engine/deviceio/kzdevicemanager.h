#pragma once

// Between the player's devices and the game: polls them once a frame, for everybody to read, and applies the
// rules of the mouse cursor to the window.
//
// Whoever needs other cursor rules for a while posts PushCursorParams, and PopCursorParams afterwards.
// Cameras may set the public members, which hold at once.

#include "engine/core/kzmanager.h"
#include "engine/messages/kzcursorparams.h"
#include "engine/deviceio/kzgamepadhandler.h"
#include "engine/deviceio/kzkeyboardhandler.h"
#include "engine/deviceio/kzmousehandler.h"
#include "engine/utilities/kzcriticalsection.h"
#include "host/window/cursor.h"

#include <atomic>
#include <optional>
#include <span>

class KZTexture;

class KZDeviceManager : public KZManager {
public:
    KZDeviceManager();

    // As of this frame; each is null without its handler. What cannot be read, as while the window is not
    // active, says so itself.
    const KZKeyboardState* GetKeyboardState() const;
    const KZMouseState* GetMouseState() const;
    const KZGamepadState* GetGamepadState(u32 pad) const;
    std::span<const KZKeyboardEvent> GetKeyboardEvents() const;
    u32 GetNumGamepads() const;
    KZGamepadHandler* GetGamepadHandler() const { return mGamepadHandler; } // to make a pad vibrate

    // Screen space goes from -1 to 1, right and up. False, and nothing written, while the cursor is
    // elsewhere.
    bool GetCursorScreenspacePosition(KZVector2* position) const;
    bool IsCursorInClientArea() const;
    // From pixels of the picture that is drawn.
    KZVector2 GetScreenspaceFromWindowCoords(f32 x, f32 y) const;
    // The cursor is kept in the middle of the window, so only its motion counts.
    bool IsMouseCaptured() const { return mCaptureMouse && IsCursorInClientArea(); }

    // The picture that its file carries for the processor becomes the cursor, with the middle as its point;
    // null, or a texture without one, gives back the system's. From any thread.
    void SetCursorFromTexture(const KZTexture* texture);

    // Moves the cursor to a pixel of the window soon, unless it is captured then. From any thread.
    void RequestCursorPosition(i32 x, i32 y);

    // On the main thread, in each turn of the window's loop.
    void PollDevices();

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;

    std::atomic<bool> mIsActive = false; // the window is
    std::atomic<bool> mCaptureMouse = false;
    std::atomic<bool> mShow = true;
    std::atomic<i32> mCursorMode = 0;      // 0 as mShow says, 1 shown, 2 hidden
    std::atomic<i32> mLastInputDevice = 0; // 0 keyboard or mouse, 2 gamepad
    f32 mMouseSensitivity = 1.0f;

private:
    KZCursorParams GetCursorParams();
    void SetCursorParams(const KZCursorParams& params);
    std::shared_ptr<const host::window::CursorImage> GetOverrideCursor();

    host::window::Window* mWindow = nullptr;
    KZKeyboardHandler* mKeyboardHandler = nullptr;
    KZMouseHandler* mMouseHandler = nullptr;
    KZGamepadHandler* mGamepadHandler = nullptr;

    KZArray<KZCursorParams> mCursorParamsStack; // the rules to come back to
    std::atomic<host::window::CursorShape> mCursorShape = host::window::CursorShape::Starting;
    std::atomic<bool> mClipDirty = true;

    KZCriticalSection mCursorLock{"Mouse Cursor Override"}; // guards the rest
    KZCursorParams mClip;                                   // only what it says about clipping
    std::shared_ptr<const host::window::CursorImage> mOverrideCursor;
    std::optional<std::pair<i32, i32>> mRequestedCursorPosition;

    KZ_CLASS(KZDeviceManager, KZManager)
};

extern KZDeviceManager* gpDeviceManager;
