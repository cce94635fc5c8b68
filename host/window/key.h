#pragma once

// Keys in the terms of Win32 messages: the virtual key says what a key means in the user's layout, the scan
// code where it lies.

#include "host/types.h"

#include <SDL2/SDL_keyboard.h>

namespace host::window {

struct Key {
    u8 mVirtualKey = 0;
    u8 mScanCode = 0; // 0x80 and above for the keys that the first keyboards lacked
};

// Zeros for a key that has no place there.
Key GetKey(const SDL_Keysym& key);

// lParam of a key message: scan code in bits 16 to 23, its 0x80 in bit 24, 30 for a key that was down before,
// 31 for one that comes up.
constexpr i64 cWasDown = i64(1) << 30;
constexpr i64 cComesUp = i64(1) << 31;
i64 GetKeyLParam(u8 scanCode, bool isDown, bool isRepeat);

} // namespace host::window
