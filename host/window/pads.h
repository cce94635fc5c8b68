#pragma once

// The gamepads that are plugged in. Each keeps its place, one of four, until it goes; the next to come takes
// the first free one.

#include "host/window/input.h"

struct _SDL_GameController;
union SDL_Event;

namespace host::window {

class Pads {
public:
    explicit Pads(Input* input) : mInput(input) {}
    ~Pads();

    void Open();
    void HandleEvent(const SDL_Event& event);
    // Starts and stops the motors as the game wishes.
    void UpdateRumble();

private:
    struct Pad {
        _SDL_GameController* mController = nullptr;
        i32 mId = -1; // SDL's
        PadState mState;
        Rumble mRumble;
    };

    void Add(i32 deviceIndex);
    Pad* Find(i32 id);
    void Remove(Pad* pad);

    Input* mInput;
    bool mIsOpen = false;
    Pad mPads[cNumPads];
};

} // namespace host::window
