#pragma once

// The random player's keyboard, mouse and gamepads. Their input goes in where the window's would.

#include "engine/math/kzrandom.h"
#include "engine/math/kzvector.h"
#include "host/window/window.h"

#include <vector>

class Hands {
public:
    enum class Device { Keys, Mouse, Pad };
    // What each device can say in its own way.
    enum class Command { Select, Back, Pause, FastForward, Checkpoint, SpecialWeapon };

    // The main thread resizes the window when it gets to it, so a game with resizing cannot be repeated.
    Hands(KZRandom& random, bool mayResize);

    // Chooses one of the devices of a local user, 1 or 2, for the next four functions. Returns false if the user
    // has none.
    bool Take(u32 user);
    Device GetDevice() const { return mDevice; }
    void Hold(Command command, bool isDown);
    void Tap(Command command);
    void TapAnyDirection();
    // Moves the reticle for one frame. The way is in units of the world, to the right and up on the screen.
    void Steer(const KZVector2& way);

    void ClickAt(host::window::Point pixel);
    // Changes one input of any device. Buttons may stay down.
    void Fidget();
    void LetGo();

private:
    void SetKey(u8 scanCode, bool isDown);
    void SetPadButton(u16 button, bool isDown);
    void SendPad();
    void Disturb();

    KZRandom& mRandom;
    host::window::Window& mWindow;
    host::window::Input& mInput;
    bool mMayResize;
    Device mDevice = Device::Keys;
    u32 mPad = 0;
    u32 mNumPads;
    host::window::PadState mPads[2];
    std::vector<u8> mBoundKeys;
    std::vector<u8> mHeldKeys;
};
