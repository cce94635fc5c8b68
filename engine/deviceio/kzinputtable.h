#pragma once

// Every input that can be bound, from a key to the direction of a stick, and what it does in this frame.
//
// All who ask in one frame get the same answer. Game code asks for actions (kzinputbindingtable.h) rather
// than for inputs.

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

// Devices as bits, which together are those of a user. The gamepads are 1, 2, 4 and 8.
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
    Stick, // as a whole; it has a value, but no state
};

struct KZInputElement {
    KZInputState GetState() const;
    bool IsDown() const; // also in the frame in which it went down
    bool WasPressed() const { return GetState() == KZInputState::Pressed; }
    bool WasReleased() const { return GetState() == KZInputState::Released; }
    // Of the whole stick: right and up are positive, the length is at most 1, and 0 near the middle.
    KZVector2 GetStickValue() const;

    KZInputKind mKind;
    u32 mDevice;      // its bit
    u32 mDeviceIndex; // of the key, button or stick on the device
    u32 mInputCode;
    const char* mName; // "Keyboard_ESC"
    const char* mShortName;
};

struct KZInputEvent {
    u32 mInputCode; // of a key also one that has no element
    u32 mDevice;
};

class KZInputTable {
public:
    KZInputTable();

    // One, or one for each gamepad. None for a code that does not exist.
    std::span<const KZInputElement> GetElements(u32 inputCode) const;
    // Of the first gamepad: 0 the left, 1 the right one.
    const KZInputElement* GetStick(u32 index) const { return &mSticks[index]; }

    // In upper or lower case; for gamepads that of the first. Null for none.
    const KZInputElement* FindElementByName(const KZString& name) const;
    // By its short name too.
    const KZInputElement* FindStickByName(const KZString& name) const;

    // What went down or up in this frame. A key that did both is in both lists.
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
