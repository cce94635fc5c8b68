#pragma once

// The connected gamepads. Each keeps one of four slots until it is unplugged, and a new pad takes the first
// free slot.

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
    // Applies the motor speeds that the game has requested.
    void UpdateRumble();

private:
    struct Pad {
        _SDL_GameController* mController = nullptr;
        i32 mId = -1; // SDL's instance id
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
