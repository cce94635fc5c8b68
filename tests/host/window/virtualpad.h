/*
 * Adds a game controller to SDL for tests, sets its buttons and axes, and takes it away again when
 * the object ends.
 */
#pragma once

#include "host/types.h"

#include <SDL.h>

// A gamepad that exists only inside SDL.
class VirtualPad {
public:
    VirtualPad() {
        mIndex = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, SDL_CONTROLLER_AXIS_MAX,
                                           SDL_CONTROLLER_BUTTON_MAX, 0);
        mJoystick = SDL_JoystickOpen(mIndex);
    }
    ~VirtualPad() {
        // Indices shift when devices come or go, but the instance id stays the same. So the
        // destructor reads the id before it closes the pad and looks up the current index by it.
        const SDL_JoystickID id = SDL_JoystickInstanceID(mJoystick);
        SDL_JoystickClose(mJoystick);
        for (int i = 0; i < SDL_NumJoysticks(); ++i) {
            if (SDL_JoystickGetDeviceInstanceID(i) == id)
                SDL_JoystickDetachVirtual(i);
        }
    }
    void Press(SDL_GameControllerButton button, bool isDown) {
        SDL_JoystickSetVirtualButton(mJoystick, button, isDown);
        SDL_JoystickUpdate();
    }
    void Move(SDL_GameControllerAxis axis, i16 value) { SDL_JoystickSetVirtualAxis(mJoystick, axis, value); }

private:
    int mIndex;
    SDL_Joystick* mJoystick;
};
