#pragma once

// Keys that the editor and its cameras read directly, without a binding.

#include "engine/deviceio/kzdevicemanager.h"

enum class ScanCode : u8 {
    Q = 0x10,
    W = 0x11,
    E = 0x12,
    A = 0x1E,
    S = 0x1F,
    D = 0x20,
    LeftCtrl = 0x1D,
    RightCtrl = 0x9D,
    LeftShift = 0x2A,
    RightShift = 0x36,
    LeftAlt = 0x38,
    RightAlt = 0xB8,
    Space = 0x39,
    F2 = 0x3C,
    F3 = 0x3D,
    Up = 0xC8,
    Left = 0xCB,
    Right = 0xCD,
    Down = 0xD0,
};

// No key is held while the window is not active.
inline bool IsAnyKeyHeld(std::initializer_list<ScanCode> keys) {
    const KZKeyboardState* keyboard = gpDeviceManager->GetKeyboardState();
    return keyboard &&
           std::ranges::any_of(keys, [&](ScanCode key) { return keyboard->IsDown(static_cast<u8>(key)); });
}

// Returns -1, 0 or 1.
inline f32 GetKeyAxis(std::initializer_list<ScanCode> positive, std::initializer_list<ScanCode> negative) {
    return static_cast<f32>(IsAnyKeyHeld(positive) - IsAnyKeyHeld(negative));
}
