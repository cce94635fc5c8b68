#include "host/window/pads.h"

#include <SDL2/SDL.h>

#include <algorithm>

namespace host::window {
namespace {

constexpr u32 cLongestRumble = 0xFFFF; // in milliseconds, after which SDL stops the motors

u16 GetButton(u8 button) {
    switch (button) {
        case SDL_CONTROLLER_BUTTON_A:
            return cPadA;
        case SDL_CONTROLLER_BUTTON_B:
            return cPadB;
        case SDL_CONTROLLER_BUTTON_X:
            return cPadX;
        case SDL_CONTROLLER_BUTTON_Y:
            return cPadY;
        case SDL_CONTROLLER_BUTTON_BACK:
            return cPadBack;
        case SDL_CONTROLLER_BUTTON_START:
            return cPadStart;
        case SDL_CONTROLLER_BUTTON_LEFTSTICK:
            return cPadLeftStick;
        case SDL_CONTROLLER_BUTTON_RIGHTSTICK:
            return cPadRightStick;
        case SDL_CONTROLLER_BUTTON_LEFTSHOULDER:
            return cPadLeftShoulder;
        case SDL_CONTROLLER_BUTTON_RIGHTSHOULDER:
            return cPadRightShoulder;
        case SDL_CONTROLLER_BUTTON_DPAD_UP:
            return cPadUp;
        case SDL_CONTROLLER_BUTTON_DPAD_DOWN:
            return cPadDown;
        case SDL_CONTROLLER_BUTTON_DPAD_LEFT:
            return cPadLeft;
        case SDL_CONTROLLER_BUTTON_DPAD_RIGHT:
            return cPadRight;
        default:
            return 0;
    }
}

void SetAxis(u8 axis, i16 value, PadState* state) {
    const i16 upwards = static_cast<i16>(std::min(-value, 32767));
    const u8 pulled = static_cast<u8>(std::max<i16>(value, 0) >> 7);
    switch (axis) {
        case SDL_CONTROLLER_AXIS_LEFTX:
            state->mLeftX = value;
            break;
        case SDL_CONTROLLER_AXIS_LEFTY:
            state->mLeftY = upwards;
            break;
        case SDL_CONTROLLER_AXIS_RIGHTX:
            state->mRightX = value;
            break;
        case SDL_CONTROLLER_AXIS_RIGHTY:
            state->mRightY = upwards;
            break;
        case SDL_CONTROLLER_AXIS_TRIGGERLEFT:
            state->mLeftTrigger = pulled;
            break;
        case SDL_CONTROLLER_AXIS_TRIGGERRIGHT:
            state->mRightTrigger = pulled;
            break;
    }
}

} // namespace

void Pads::Open() {
    mIsOpen = SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER) == 0;
}

Pads::~Pads() {
    for (Pad& pad : mPads)
        Remove(&pad);
    if (mIsOpen)
        SDL_QuitSubSystem(SDL_INIT_GAMECONTROLLER);
}

void Pads::HandleEvent(const SDL_Event& event) {
    switch (event.type) {
        case SDL_CONTROLLERDEVICEADDED:
            return Add(event.cdevice.which);
        case SDL_CONTROLLERDEVICEREMOVED:
            return Remove(Find(event.cdevice.which));
        case SDL_CONTROLLERBUTTONDOWN:
        case SDL_CONTROLLERBUTTONUP:
            if (Pad* pad = Find(event.cbutton.which)) {
                const u16 button = GetButton(event.cbutton.button);
                u16& buttons = pad->mState.mButtons;
                buttons = static_cast<u16>(event.cbutton.state ? buttons | button : buttons & ~button);
                mInput->SetPad(static_cast<u32>(pad - mPads), pad->mState);
            }
            return;
        case SDL_CONTROLLERAXISMOTION:
            if (Pad* pad = Find(event.caxis.which)) {
                SetAxis(event.caxis.axis, event.caxis.value, &pad->mState);
                mInput->SetPad(static_cast<u32>(pad - mPads), pad->mState);
            }
            return;
    }
}

void Pads::Add(i32 deviceIndex) {
    Pad* free = Find(-1);
    if (!free)
        return;
    free->mController = SDL_GameControllerOpen(deviceIndex);
    if (!free->mController)
        return;
    free->mId = SDL_JoystickInstanceID(SDL_GameControllerGetJoystick(free->mController));
    mInput->SetPad(static_cast<u32>(free - mPads), {});
}

Pads::Pad* Pads::Find(i32 id) {
    Pad* pad = std::ranges::find(mPads, id, &Pad::mId);
    return pad != std::end(mPads) ? pad : nullptr;
}

void Pads::Remove(Pad* pad) {
    if (!pad || !pad->mController)
        return;
    SDL_GameControllerClose(pad->mController);
    *pad = {};
    mInput->RemovePad(static_cast<u32>(pad - mPads));
}

void Pads::UpdateRumble() {
    for (Pad& pad : mPads) {
        if (!pad.mController)
            continue;
        const Rumble wanted = mInput->GetRumble(static_cast<u32>(&pad - mPads));
        if (wanted == pad.mRumble)
            continue;
        pad.mRumble = wanted;
        SDL_GameControllerRumble(pad.mController, wanted.mLow, wanted.mHigh, cLongestRumble);
    }
}

} // namespace host::window
