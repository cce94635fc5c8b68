// The part of the UI manager that passes typed text, the mouse and the kind of input device to the root
// movie. Buttons and navigation go through the input layers instead.

#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzdevicemanager.h"
#include "engine/deviceio/kzinputlayermanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/networking/kzplayers.h"
#include "engine/ui/kzuimanagerscaleform.h"
#include "host/movies/movie.h"
#include "host/window/window.h"

#include <algorithm>

using host::movies::InputEvent;

namespace {

constexpr i32 cWheelNotch = 120;

// Returns the number of rendered pixels for each pixel of the window.
KZVector2 GetPictureScale(const host::window::Window& window) {
    const host::window::Size size = window.GetSize();
    return {
        static_cast<f32>(gpGraphicsManager->GetRenderWidth()) / static_cast<f32>(std::max(size.mWidth, 1)),
        static_cast<f32>(gpGraphicsManager->GetRenderHeight()) / static_cast<f32>(std::max(size.mHeight, 1))};
}

} // namespace

void KZUIManagerScaleform::QueueKeyboardMessage(u32 message, u32 wParam, u32 lParam) {
    mKeyboardMessages.Push({message, wParam, lParam});
}

void KZUIManagerScaleform::ProcessInput() {
    KZArray<KeyboardMessage> messages;
    mKeyboardMessages.Drain(&messages);
    if (!mRootMovie)
        return;
    // A text field opens when a key is released. What was typed before that is not meant for it.
    mHasTakenText = IsTyping();
    if (mHasTakenText && !mWasTyping)
        messages.erase(messages.begin(),
                       std::ranges::find(messages, host::window::cKeyUp, &KeyboardMessage::mMessage));
    for (const KeyboardMessage& message : messages)
        HandleKeyboardMessage(message);
    if (gpDeviceManager) {
        UpdateMouse();
        if (gpDeviceManager->mLastInputDevice != mLastInputDevice ||
            IsOfflineMultiplayerMission() != mHasSecondPlayer)
            OnActiveInputChanged();
    }
    mWasTyping = IsTyping();
    if (host::window::Window* window = gpGameManager->GetWindow())
        window->SetTyping(mWasTyping);
}

bool KZUIManagerScaleform::IsTakingInput() const {
    return gpInputLayerManager->AnyLayerIsBlocking() || IsTyping();
}

void KZUIManagerScaleform::HandleKeyboardMessage(const KeyboardMessage& message) {
    using namespace host::window;
    if (message.mMessage == cChar) {
        mRootMovie->HandleEvent({.type = InputEvent::Character, .character = message.mWParam});
    } else if (message.mWParam != 0) {
        const bool isDown = message.mMessage == cKeyDown || message.mMessage == cSysKeyDown;
        mRootMovie->HandleEvent(
            {.type = isDown ? InputEvent::KeyDown : InputEvent::KeyUp, .keyCode = message.mWParam});
    }
}

void KZUIManagerScaleform::UpdateMouse() {
    const KZMouseState* mouse = gpDeviceManager->GetMouseState();
    if (!mouse || !mouse->mIsValid)
        return;
    // A menu may open before the mouse moves again. It must not find the mouse where the last menu left it.
    const bool isCaptured = gpDeviceManager->GetCursorState().mIsCaptured;
    if (mouse->mMoved || (isCaptured && !mWasMouseCaptured))
        SendMouseEvent(InputEvent::MouseMove);
    mWasMouseCaptured = isCaptured;
    if (mouse->mDelta.mWheel != 0)
        SendMouseEvent(InputEvent::MouseWheel, static_cast<f32>(mouse->mDelta.mWheel / cWheelNotch));
    if (!mouse->mChanged[0])
        return;
    if (!mouse->mButtons[0])
        SendMouseEvent(InputEvent::MouseUp);
    else if (!gpInputLayerManager->IsMeantForLastMenu({Mouse_LeftButton, cMouseDevice}))
        SendMouseEvent(InputEvent::MouseDown);
}

void KZUIManagerScaleform::UpdateCursor() {
    const KZMouseState* mouse = gpDeviceManager ? gpDeviceManager->GetMouseState() : nullptr;
    if (mRootMovie && mouse && mouse->mIsValid)
        SendMouseEvent(InputEvent::MouseMove);
}

void KZUIManagerScaleform::SendMouseEvent(u8 type, f32 wheelDelta) {
    const host::window::Window* window = gpGameManager->GetWindow();
    if (!window)
        return;
    const KZCursorState& cursor = gpDeviceManager->GetCursorState();
    const KZVector2 scale = GetPictureScale(*window);
    mRootMovie->HandleEvent({.type = static_cast<InputEvent::Type>(type),
                             .x = static_cast<f32>(cursor.mX) * scale.x,
                             .y = static_cast<f32>(cursor.mY) * scale.y,
                             .wheelDelta = wheelDelta,
                             .isMouseHidden = cursor.mIsCaptured != 0});
}

host::window::Point KZUIManagerScaleform::MovieToClientPoint(f32 x, f32 y) const {
    const host::window::Window* window = gpGameManager->GetWindow();
    if (!mRootMovie || !window)
        return {static_cast<i32>(x), static_cast<i32>(y)};
    const host::movies::Point pixel = mRootMovie->TranslateToScreen({x, y});
    const KZVector2 scale = GetPictureScale(*window);
    return {static_cast<i32>(pixel.x / scale.x), static_cast<i32>(pixel.y / scale.y)};
}

void KZUIManagerScaleform::OnActiveInputChanged() {
    static constexpr const char* cNames[] = {"keyboard", nullptr, "xbox", "ps3", "touch"};
    mLastInputDevice = gpDeviceManager->mLastInputDevice;
    mHasSecondPlayer = IsOfflineMultiplayerMission();
    const char* name =
        static_cast<u32>(mLastInputDevice) < std::size(cNames) ? cNames[mLastInputDevice] : nullptr;
    // Players who use a pad do not need the pointer.
    if (KZ_ASSERT(name, "Input callouts not supported for InputDeviceType: %d", mLastInputDevice))
        gpDeviceManager->mCursorMode = mLastInputDevice == 0 ? 0 : 2;
    CallRoot("OnInputDeviceChanged", {name ? KZFlashValue(name) : KZFlashValue(), mHasSecondPlayer});
}
