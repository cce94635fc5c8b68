#pragma once

// The device manager polls the player's input devices once per frame for all other code to read, and applies
// the mouse cursor's settings to the window.
//
// To change the cursor settings temporarily, post PushCursorParams and later PopCursorParams from the same sender.
// The newest settings are in force, and a pop removes the newest ones of its sender, in whatever order screens
// close. Cameras may set the public members, which take effect at once.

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

// The mouse cursor at the start of the frame. Recordings store it in exactly this layout.
struct KZCursorState {
    i32 mX = 0, mY = 0; // in pixels of the window
    u32 mIsCaptured = 0;

    bool operator==(const KZCursorState&) const = default;
};

class KZDeviceManager : public KZManager {
public:
    KZDeviceManager();

    // These return the current frame's state, or null if the device has no handler. A state that could not be
    // read, for example while the window is inactive, is marked as such.
    const KZKeyboardState* GetKeyboardState() const;
    const KZMouseState* GetMouseState() const;
    const KZGamepadState* GetGamepadState(u32 pad) const;
    std::span<const KZKeyboardEvent> GetKeyboardEvents() const;
    u32 GetNumGamepads() const;
    // Returns the stick that is tilted farthest on the gamepads of a device mask.
    KZVector2 GetStick(u32 devices, u32 stick, f32 deadZone) const;
    KZGamepadHandler* GetGamepadHandler() const { return mGamepadHandler; } // for making a pad vibrate

    const KZCursorState& GetCursorState() const { return mCursor; }
    // Screen space runs from -1 to 1, with x right and y up. Returns false and leaves `position` unchanged if
    // the cursor is outside the window.
    bool GetCursorScreenspacePosition(KZVector2* position) const;
    bool IsCursorInClientArea() const;
    // The coordinates are pixels of the rendered image.
    KZVector2 GetScreenspaceFromWindowCoords(f32 x, f32 y) const;
    // A captured cursor is kept in the middle of the window, so only its motion matters.
    bool IsMouseCaptured() const { return mCaptureMouse && IsCursorInClientArea(); }

    // Uses the texture's CPU copy of its pixels as the cursor, with the hot spot at the centre. Passing null
    // or a texture without such a copy restores the system cursor. This is thread-safe.
    void SetCursorFromTexture(const KZTexture* texture);

    // Asks the main thread to move the cursor to a pixel of the window, unless it is captured by then. This
    // is thread-safe.
    void RequestCursorPosition(i32 x, i32 y);

    // The main thread calls this in each iteration of the window loop.
    void PollDevices();

    using KZManager::Initialize;
    u32 Initialize(const KZManagerInitParams* params) override;
    void Update(f32 deltaTime) override;
    void HandleMessage(KZMessage* message) override;

    std::atomic<bool> mIsActive = false; // whether the window is active
    std::atomic<bool> mCaptureMouse = false;
    std::atomic<bool> mShow = true;
    std::atomic<i32> mCursorMode = 0;      // 0 follows mShow, 1 shows the cursor, 2 hides it
    std::atomic<i32> mLastInputDevice = 0; // of the first user: 0 keyboard or mouse, 2 gamepad
    f32 mMouseSensitivity = 1.0f;

private:
    struct CursorParamsEntry {
        RuntimeHandle mSender = cNoHandle;
        KZCursorParams mPrevious; // the settings that come back when this entry is removed
    };

    void PollCursor();
    void PushCursorParams(RuntimeHandle sender, const KZCursorParams& params);
    void PopCursorParams(RuntimeHandle sender);
    KZCursorParams GetCursorParams();
    void SetCursorParams(const KZCursorParams& params);
    std::shared_ptr<const host::window::CursorImage> GetOverrideCursor();

    host::window::Window* mWindow = nullptr;
    KZKeyboardHandler* mKeyboardHandler = nullptr;
    KZMouseHandler* mMouseHandler = nullptr;
    KZGamepadHandler* mGamepadHandler = nullptr;

    KZCursorState mCursor;
    KZArray<CursorParamsEntry> mCursorParamsStack;
    std::atomic<host::window::CursorShape> mCursorShape = host::window::CursorShape::Starting;
    std::atomic<bool> mClipDirty = true;

    KZCriticalSection mCursorLock{"Mouse Cursor Override"}; // guards the members below
    KZCursorParams mClip;                                   // only its clipping members are used
    std::shared_ptr<const host::window::CursorImage> mOverrideCursor;
    std::optional<std::pair<i32, i32>> mRequestedCursorPosition;

    KZ_CLASS(KZDeviceManager, KZManager)
};

extern KZDeviceManager* gpDeviceManager;
