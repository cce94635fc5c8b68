#pragma once

// Describes keys as Win32 messages do. The virtual key is the key's meaning in the user's layout, and the
// scan code is its physical position.

#include "host/types.h"

#include <SDL2/SDL_keyboard.h>

namespace host::window {

struct Key {
    u8 mVirtualKey = 0;
    u8 mScanCode = 0; // 0x80 and above for extended keys
};

// Returns zeros for a key that has no Win32 equivalent.
Key GetKey(const SDL_Keysym& key);

// In a key message's lParam, bits 16 to 23 hold the scan code and bit 24 its extended flag (0x80). Bit 30 is
// set if the key was already down, and bit 31 if it is being released.
constexpr i64 cWasDown = i64(1) << 30;
constexpr i64 cComesUp = i64(1) << 31;
i64 GetKeyLParam(u8 scanCode, bool isDown, bool isRepeat);

} // namespace host::window
