#pragma once

// Every input that can be bound, from keys to stick directions, with its state in the current frame.
//
// The states do not change during a frame. Game code should ask about actions (kzinputbindingtable.h) rather
// than inputs.

#include "engine/allocator/kzcontainers.h"
#include "engine/math/kzvector.h"
#include "engine/utilities/kzstring.h"

#include <span>

enum KZInputCode : u32 {
#define KZ_KEY(name) Keyboard_##name,
#define KZ_INPUT(name, shortName) name,
#include "engine/deviceio/kzinputcodes.inc"
    cNumInputCodes
};

// Each device has one bit, and a user's devices form a mask. The gamepads are 1, 2, 4 and 8.
constexpr u32 cKeyboardDevice = 16;
constexpr u32 cMouseDevice = 32;
constexpr u32 cAnyDevice = 255;

enum class KZInputState : u32 { Up, Held, Pressed, Released };
enum class KZInputKind : u32 {
    Button,
    StickUp,
    StickDown,
    StickLeft,
    StickRight,
    WheelDown,
    WheelUp,
    Stick, // a whole stick, which has a value but no state
};

struct KZInputElement {
    KZInputState GetState() const;
    bool IsDown() const; // includes the frame in which it was pressed
    bool WasPressed() const { return GetState() == KZInputState::Pressed; }
    bool WasReleased() const { return GetState() == KZInputState::Released; }
    // Returns the value of the whole stick. Right and up are positive. The length is at most 1, and is 0 near
    // the centre.
    KZVector2 GetStickValue() const;

    KZInputKind mKind;
    u32 mDevice;      // the device's bit
    u32 mDeviceIndex; // the index of the key, button or stick on the device
    u32 mInputCode;
    const char* mName; // "Keyboard_ESC"
    const char* mShortName;
};

struct KZInputEvent {
    u32 mInputCode; // may be a key that has no element
    u32 mDevice;
};

class KZInputTable {
public:
    KZInputTable();

    // Returns one element, or one for each gamepad. The result is empty for an invalid code.
    std::span<const KZInputElement> GetElements(u32 inputCode) const;
    // Returns the first gamepad's left (0) or right (1) stick.
    const KZInputElement* GetStick(u32 index) const { return &mSticks[index]; }

    // The name is case-insensitive. A gamepad input returns the first gamepad's element. Returns null if
    // there is none.
    const KZInputElement* FindElementByName(const KZString& name) const;
    // Also accepts the stick's short name.
    const KZInputElement* FindStickByName(const KZString& name) const;

    // These return the inputs that were pressed or released in this frame. A key that did both is in both
    // lists.
    KZArray<KZInputEvent> GetPressedInputs() const { return GetInputs(KZInputState::Pressed); }
    KZArray<KZInputEvent> GetReleasedInputs() const { return GetInputs(KZInputState::Released); }

    KZ_MEMORY(DeviceIO);

private:
    KZArray<KZInputEvent> GetInputs(KZInputState state) const;

    KZArray<KZInputElement> mElements[cNumInputCodes];
    const KZInputElement mSticks[2] = {
        {KZInputKind::Stick, 1, 0, 0, "XboxGamepad_LeftStick", "LStick"},
        {KZInputKind::Stick, 1, 1, 1, "XboxGamepad_RightStick", "RStick"},
    };
};

extern KZInputTable* gpInputTable;
