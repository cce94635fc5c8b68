#include "host/window/key.h"

#include <SDL2/SDL_keycode.h>

namespace host::window {
namespace {

struct Row {
    SDL_Scancode mKey;
    Key mCodes;
};

constexpr Row cRows[] = {
    {SDL_SCANCODE_A, {'A', 0x1E}},
    {SDL_SCANCODE_B, {'B', 0x30}},
    {SDL_SCANCODE_C, {'C', 0x2E}},
    {SDL_SCANCODE_D, {'D', 0x20}},
    {SDL_SCANCODE_E, {'E', 0x12}},
    {SDL_SCANCODE_F, {'F', 0x21}},
    {SDL_SCANCODE_G, {'G', 0x22}},
    {SDL_SCANCODE_H, {'H', 0x23}},
    {SDL_SCANCODE_I, {'I', 0x17}},
    {SDL_SCANCODE_J, {'J', 0x24}},
    {SDL_SCANCODE_K, {'K', 0x25}},
    {SDL_SCANCODE_L, {'L', 0x26}},
    {SDL_SCANCODE_M, {'M', 0x32}},
    {SDL_SCANCODE_N, {'N', 0x31}},
    {SDL_SCANCODE_O, {'O', 0x18}},
    {SDL_SCANCODE_P, {'P', 0x19}},
    {SDL_SCANCODE_Q, {'Q', 0x10}},
    {SDL_SCANCODE_R, {'R', 0x13}},
    {SDL_SCANCODE_S, {'S', 0x1F}},
    {SDL_SCANCODE_T, {'T', 0x14}},
    {SDL_SCANCODE_U, {'U', 0x16}},
    {SDL_SCANCODE_V, {'V', 0x2F}},
    {SDL_SCANCODE_W, {'W', 0x11}},
    {SDL_SCANCODE_X, {'X', 0x2D}},
    {SDL_SCANCODE_Y, {'Y', 0x15}},
    {SDL_SCANCODE_Z, {'Z', 0x2C}},
    {SDL_SCANCODE_1, {'1', 0x02}},
    {SDL_SCANCODE_2, {'2', 0x03}},
    {SDL_SCANCODE_3, {'3', 0x04}},
    {SDL_SCANCODE_4, {'4', 0x05}},
    {SDL_SCANCODE_5, {'5', 0x06}},
    {SDL_SCANCODE_6, {'6', 0x07}},
    {SDL_SCANCODE_7, {'7', 0x08}},
    {SDL_SCANCODE_8, {'8', 0x09}},
    {SDL_SCANCODE_9, {'9', 0x0A}},
    {SDL_SCANCODE_0, {'0', 0x0B}},
    {SDL_SCANCODE_RETURN, {0x0D, 0x1C}},
    {SDL_SCANCODE_ESCAPE, {0x1B, 0x01}},
    {SDL_SCANCODE_BACKSPACE, {0x08, 0x0E}},
    {SDL_SCANCODE_TAB, {0x09, 0x0F}},
    {SDL_SCANCODE_SPACE, {0x20, 0x39}},
    {SDL_SCANCODE_MINUS, {0xBD, 0x0C}},
    {SDL_SCANCODE_EQUALS, {0xBB, 0x0D}},
    {SDL_SCANCODE_LEFTBRACKET, {0xDB, 0x1A}},
    {SDL_SCANCODE_RIGHTBRACKET, {0xDD, 0x1B}},
    {SDL_SCANCODE_BACKSLASH, {0xDC, 0x2B}},
    {SDL_SCANCODE_NONUSHASH, {0xDC, 0x2B}},
    {SDL_SCANCODE_SEMICOLON, {0xBA, 0x27}},
    {SDL_SCANCODE_APOSTROPHE, {0xDE, 0x28}},
    {SDL_SCANCODE_GRAVE, {0xC0, 0x29}},
    {SDL_SCANCODE_COMMA, {0xBC, 0x33}},
    {SDL_SCANCODE_PERIOD, {0xBE, 0x34}},
    {SDL_SCANCODE_SLASH, {0xBF, 0x35}},
    {SDL_SCANCODE_NONUSBACKSLASH, {0xE2, 0x56}},
    {SDL_SCANCODE_CAPSLOCK, {0x14, 0x3A}},
    {SDL_SCANCODE_F1, {0x70, 0x3B}},
    {SDL_SCANCODE_F2, {0x71, 0x3C}},
    {SDL_SCANCODE_F3, {0x72, 0x3D}},
    {SDL_SCANCODE_F4, {0x73, 0x3E}},
    {SDL_SCANCODE_F5, {0x74, 0x3F}},
    {SDL_SCANCODE_F6, {0x75, 0x40}},
    {SDL_SCANCODE_F7, {0x76, 0x41}},
    {SDL_SCANCODE_F8, {0x77, 0x42}},
    {SDL_SCANCODE_F9, {0x78, 0x43}},
    {SDL_SCANCODE_F10, {0x79, 0x44}},
    {SDL_SCANCODE_F11, {0x7A, 0x57}},
    {SDL_SCANCODE_F12, {0x7B, 0x58}},
    {SDL_SCANCODE_F13, {0x7C, 0x64}},
    {SDL_SCANCODE_F14, {0x7D, 0x65}},
    {SDL_SCANCODE_F15, {0x7E, 0x66}},
    {SDL_SCANCODE_PRINTSCREEN, {0x2C, 0xB7}},
    {SDL_SCANCODE_SCROLLLOCK, {0x91, 0x46}},
    {SDL_SCANCODE_PAUSE, {0x13, 0xC5}},
    {SDL_SCANCODE_INSERT, {0x2D, 0xD2}},
    {SDL_SCANCODE_HOME, {0x24, 0xC7}},
    {SDL_SCANCODE_PAGEUP, {0x21, 0xC9}},
    {SDL_SCANCODE_DELETE, {0x2E, 0xD3}},
    {SDL_SCANCODE_END, {0x23, 0xCF}},
    {SDL_SCANCODE_PAGEDOWN, {0x22, 0xD1}},
    {SDL_SCANCODE_RIGHT, {0x27, 0xCD}},
    {SDL_SCANCODE_LEFT, {0x25, 0xCB}},
    {SDL_SCANCODE_DOWN, {0x28, 0xD0}},
    {SDL_SCANCODE_UP, {0x26, 0xC8}},
    {SDL_SCANCODE_NUMLOCKCLEAR, {0x90, 0x45}},
    {SDL_SCANCODE_KP_DIVIDE, {0x6F, 0xB5}},
    {SDL_SCANCODE_KP_MULTIPLY, {0x6A, 0x37}},
    {SDL_SCANCODE_KP_MINUS, {0x6D, 0x4A}},
    {SDL_SCANCODE_KP_PLUS, {0x6B, 0x4E}},
    {SDL_SCANCODE_KP_ENTER, {0x0D, 0x9C}},
    {SDL_SCANCODE_KP_1, {0x61, 0x4F}},
    {SDL_SCANCODE_KP_2, {0x62, 0x50}},
    {SDL_SCANCODE_KP_3, {0x63, 0x51}},
    {SDL_SCANCODE_KP_4, {0x64, 0x4B}},
    {SDL_SCANCODE_KP_5, {0x65, 0x4C}},
    {SDL_SCANCODE_KP_6, {0x66, 0x4D}},
    {SDL_SCANCODE_KP_7, {0x67, 0x47}},
    {SDL_SCANCODE_KP_8, {0x68, 0x48}},
    {SDL_SCANCODE_KP_9, {0x69, 0x49}},
    {SDL_SCANCODE_KP_0, {0x60, 0x52}},
    {SDL_SCANCODE_KP_PERIOD, {0x6E, 0x53}},
    {SDL_SCANCODE_APPLICATION, {0x5D, 0xDD}},
    {SDL_SCANCODE_LCTRL, {0x11, 0x1D}},
    {SDL_SCANCODE_LSHIFT, {0x10, 0x2A}},
    {SDL_SCANCODE_LALT, {0x12, 0x38}},
    {SDL_SCANCODE_LGUI, {0x5B, 0xDB}},
    {SDL_SCANCODE_RCTRL, {0x11, 0x9D}},
    {SDL_SCANCODE_RSHIFT, {0x10, 0x36}},
    {SDL_SCANCODE_RALT, {0x12, 0xB8}},
    {SDL_SCANCODE_RGUI, {0x5C, 0xDC}},
    {SDL_SCANCODE_INTERNATIONAL1, {0xC1, 0x73}},
    {SDL_SCANCODE_INTERNATIONAL2, {0x15, 0x70}},
    {SDL_SCANCODE_INTERNATIONAL3, {0xDC, 0x7D}},
    {SDL_SCANCODE_INTERNATIONAL4, {0x1C, 0x79}},
    {SDL_SCANCODE_INTERNATIONAL5, {0x1D, 0x7B}},
    {SDL_SCANCODE_KP_EQUALS, {0x92, 0x8D}},
    {SDL_SCANCODE_KP_COMMA, {0xC2, 0x7E}},
    {SDL_SCANCODE_AUDIOPREV, {0xB1, 0x90}},
    {SDL_SCANCODE_AUDIONEXT, {0xB0, 0x99}},
    {SDL_SCANCODE_AUDIOMUTE, {0xAD, 0xA0}},
    {SDL_SCANCODE_MUTE, {0xAD, 0xA0}},
    {SDL_SCANCODE_CALCULATOR, {0xB7, 0xA1}},
    {SDL_SCANCODE_AUDIOPLAY, {0xB3, 0xA2}},
    {SDL_SCANCODE_AUDIOSTOP, {0xB2, 0xA4}},
    {SDL_SCANCODE_VOLUMEDOWN, {0xAE, 0xAE}},
    {SDL_SCANCODE_VOLUMEUP, {0xAF, 0xB0}},
    {SDL_SCANCODE_AC_HOME, {0xAC, 0xB2}},
    {SDL_SCANCODE_SLEEP, {0x5F, 0xDF}},
    {SDL_SCANCODE_AC_SEARCH, {0xAA, 0xE5}},
    {SDL_SCANCODE_AC_BOOKMARKS, {0xAB, 0xE6}},
    {SDL_SCANCODE_AC_REFRESH, {0xA8, 0xE7}},
    {SDL_SCANCODE_AC_STOP, {0xA9, 0xE8}},
    {SDL_SCANCODE_AC_FORWARD, {0xA7, 0xE9}},
    {SDL_SCANCODE_AC_BACK, {0xA6, 0xEA}},
    {SDL_SCANCODE_COMPUTER, {0xB6, 0xEB}},
    {SDL_SCANCODE_MAIL, {0xB4, 0xEC}},
    {SDL_SCANCODE_MEDIASELECT, {0xB5, 0xED}},
};

struct KeyTable {
    Key mKeys[SDL_NUM_SCANCODES] = {};

    constexpr KeyTable() {
        for (const Row& row : cRows)
            mKeys[row.mKey] = row.mCodes;
    }
};
constexpr KeyTable cKeys;

bool IsLetter(i32 key) {
    return key >= SDLK_a && key <= SDLK_z;
}

// Returns the virtual key for one of these punctuation marks, wherever it is on the keyboard, and 0 for any
// other.
u8 GetMarkKey(i32 mark) {
    switch (mark) {
        case SDLK_SEMICOLON:
            return 0xBA;
        case SDLK_COMMA:
            return 0xBC;
        case SDLK_MINUS:
            return 0xBD;
        case SDLK_PERIOD:
            return 0xBE;
        case SDLK_SLASH:
            return 0xBF;
        case SDLK_QUOTE:
            return 0xDE;
        default:
            return 0;
    }
}

} // namespace

Key GetKey(const SDL_Keysym& key) {
    if (key.scancode < 0 || key.scancode >= SDL_NUM_SCANCODES)
        return {};
    Key result = cKeys.mKeys[key.scancode];
    // Letters follow the user's layout, and so does punctuation on a key that is a letter in other layouts.
    // All other keys are identified by position.
    const bool isLetterPlace = result.mVirtualKey >= 'A' && result.mVirtualKey <= 'Z';
    if (IsLetter(key.sym))
        result.mVirtualKey = static_cast<u8>('A' + (key.sym - SDLK_a));
    else if (const u8 mark = isLetterPlace ? GetMarkKey(key.sym) : 0)
        result.mVirtualKey = mark;
    return result;
}

i64 GetKeyLParam(u8 scanCode, bool isDown, bool isRepeat) {
    i64 result = 1 | i64(scanCode & 0x7F) << 16 | i64(scanCode >> 7) << 24;
    if (isRepeat || !isDown)
        result |= cWasDown;
    if (!isDown)
        result |= cComesUp;
    return result;
}

} // namespace host::window
