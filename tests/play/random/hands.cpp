/*
 * Feeds the made-up input of a player into the game's window, with its choices drawn from one
 * random source. Take picks a device that the user owns, and Hold, Tap, TapAnyDirection and Steer
 * then work through it, while Fidget tries devices without regard to that choice. Keys and pads go
 * through SetKey and SendPad, backed by a record of what is held, so that LetGo can bring keys,
 * mouse buttons and pads back to rest.
 */
#include "tests/play/random/hands.h"

#include "engine/core/app/kzmain.h"
#include "engine/core/kzgamemanager.h"
#include "engine/deviceio/kzinputtable.h"
#include "engine/deviceio/kzusermanager.h"

#include <algorithm>

using namespace host::window;

namespace {

// One past the last mouse button, so it also serves as the bound of the loop in LetGo.
constexpr u32 cNoButton = 4;
constexpr i32 cWheelNotch = 120;

// The first two write files beside the program. The others are developers' keys that log an error on purpose, or
// switch to a mode without what it needs.
constexpr u8 cAvoidedKeys[] = {Keyboard_F11, Keyboard_NUMPAD3, Keyboard_NUMPAD5, Keyboard_F14};

struct Buttons {
    KZInputCode mKey;
    u32 mMouseButton;
    u16 mPadButton; // 0 for a trigger
};

// In the order of Hands::Command.
constexpr Buttons cCommands[] = {
    {Keyboard_RETURN, 0, cPadA},          {Keyboard_ESC, 1, cPadB},
    {Keyboard_ESC, cNoButton, cPadStart}, {Keyboard_F, cNoButton, cPadRightShoulder},
    {Keyboard_BACK, cNoButton, cPadBack}, {Keyboard_L, cNoButton, 0},
};

// Each key is listed once for each action that it is bound to.
std::vector<u8> ListBoundKeys() {
    std::vector<u32> codes;
    const auto add = [&](std::initializer_list<u32> more) { codes.insert(codes.end(), more); };
// The macros turn each entry of the included list into a call of add. A key bound to two actions
// stands in the list twice, and Fidget draws it twice as often.
#define KZ_BINDING(name, ...) add({__VA_ARGS__});
#define KZ_DEV_BINDING KZ_BINDING
#include "engine/deviceio/kzbindings.inc"
    std::erase_if(codes, [](u32 code) { return code >= XboxGamepad_A; });
    return {codes.begin(), codes.end()};
}

} // namespace

Hands::Hands(KZRandom& random, bool mayResize)
    : mRandom(random),
      mWindow(*gpGameManager->GetWindow()),
      mInput(mWindow.GetInput()),
      mMayResize(mayResize),
      mNumPads(1 + random.NextBelowOrEqual(1)),
      mBoundKeys(ListBoundKeys()) {
    LetGo();
    gpGameManager->PostWindowActivated(true);
}

bool Hands::Take(u32 user) {
    const KZUser* owner = gpUserManager->GetUser(static_cast<i32>(user - 1));
    std::vector<std::pair<Device, u32>> choices;
    // The mouse stands twice, so with a keyboard and one pad it is chosen two times in four.
    if (owner && (owner->mDevices & cKeyboardDevice))
        choices = {{Device::Keys, 0}, {Device::Mouse, 0}, {Device::Mouse, 0}};
    for (u32 pad = 0; owner && pad < mNumPads; ++pad) {
        if (owner->mDevices & (1 << pad))
            choices.emplace_back(Device::Pad, pad);
    }
    // Without a device the earlier choice stays in place, and the caller gets false.
    if (!choices.empty())
        std::tie(mDevice, mPad) = choices[mRandom.Next() % choices.size()];
    return !choices.empty();
}

void Hands::Hold(Command command, bool isDown) {
    const Buttons& buttons = cCommands[static_cast<u32>(command)];
    if (mDevice == Device::Pad) {
        // SetPadButton with 0 changes no button but still sends the pad, and with it the trigger.
        if (buttons.mPadButton == 0)
            mPads[mPad].mRightTrigger = isDown ? 255 : 0;
        SetPadButton(buttons.mPadButton, isDown);
    } else if (mDevice == Device::Mouse && buttons.mMouseButton != cNoButton) {
        mInput.SetMouseButton(buttons.mMouseButton, isDown);
    } else {
        SetKey(static_cast<u8>(buttons.mKey), isDown);
    }
}

void Hands::Tap(Command command) {
    Hold(command, true);
    Hold(command, false);
}

void Hands::TapAnyDirection() {
    constexpr KZInputCode cKeys[] = {Keyboard_UP, Keyboard_DOWN, Keyboard_LARROW, Keyboard_RARROW};
    const u32 direction = mRandom.NextBelowOrEqual(3);
    for (const bool isDown : {true, false}) {
        if (mDevice == Device::Pad)
            SetPadButton(static_cast<u16>(cPadUp << direction), isDown);
        else
            SetKey(static_cast<u8>(cKeys[direction]), isDown);
    }
}

void Hands::Steer(const KZVector2& way) {
    if (mDevice == Device::Keys) {
        // Within this distance both keys of an axis are up: a way of (20, -5) holds D alone.
        constexpr f32 cNear = 12.0f;
        SetKey(Keyboard_A, way.x < -cNear);
        SetKey(Keyboard_D, way.x > cNear);
        SetKey(Keyboard_S, way.y < -cNear);
        SetKey(Keyboard_W, way.y > cNear);
    } else if (mDevice == Device::Pad) {
        // The stick leans further the longer the way is: a length of 50 gives 0.6 * 32000 = 19200,
        // and from 150 on it stays at 32000, which fits an i16. The lower bound of 1 prevents a
        // division by zero.
        const f32 tilt =
            std::min(0.4f + way.Length() / 250.0f, 1.0f) * 32000.0f / std::max(way.Length(), 1.0f);
        mPads[mPad].mLeftX = static_cast<i16>(way.x * tilt);
        mPads[mPad].mLeftY = static_cast<i16>(way.y * tilt);
        SendPad();
    } else {
        // One count for 5 units of distance, up to 60: 100 gives 20, and 400 gives 60. Up is
        // positive in way but negative for the mouse, so y changes its sign.
        const auto toCounts = [](f32 distance) {
            return std::clamp(static_cast<i32>(distance / 5), -60, 60);
        };
        mInput.MoveMouse(toCounts(way.x), -toCounts(way.y));
    }
}

void Hands::ClickAt(Point pixel) {
    const Point from = mWindow.GetCursorPosition();
    mWindow.SetCursorPosition(pixel);
    // The movement is passed in beside the cursor's new position and is never 0: an equal
    // coordinate counts as -1.
    mInput.MoveMouse(pixel.mX > from.mX ? 1 : -1, pixel.mY > from.mY ? 1 : -1);
    mInput.SetMouseButton(0, true);
    mInput.SetMouseButton(0, false);
}

void Hands::Fidget() {
    const auto isDown = [this] { return mRandom.NextBelowOrEqual(1) == 0; };
    const auto getTilt = [this] { return static_cast<i16>(mRandom.NextRange(-32768, 32767)); };
    const Size size = mWindow.GetSize();
    // Any of the pads may be used here, not only the taken one, which is put back at the end.
    const u32 takenPad = std::exchange(mPad, mRandom.Next() % mNumPads);
    // The branches share out 100 values: keys 35, text 5, moves 12, mouse buttons 14, wheel 4, pad
    // buttons 22, sticks and triggers 7, and Disturb 1.
    const u32 choice = mRandom.NextBelowOrEqual(99);
    if (choice < 35) {
        const u8 key = choice < 5 ? static_cast<u8>(mRandom.Next() % XboxGamepad_A)
                                  : mBoundKeys[mRandom.Next() % mBoundKeys.size()];
        SetKey(key, true);
        // Otherwise the key stays down until something releases it, at the latest LetGo.
        if (isDown())
            SetKey(key, false);
    } else if (choice < 40) {
        // Characters, halves of surrogate pairs among them, and the virtual keys that edit and send a text.
        constexpr u32 cCharacters[] = {'a',  ' ',    '<',    '&',    '%', '$', '"',
                                       0xE4, 0x20AC, 0xD83D, 0xDE00, 8,   13};
        constexpr u32 cVirtualKeys[] = {0x08, 0x0D, 0x1B, 0x23, 0x24, 0x25, 0x27, 0x2E};
        MainWindowProc({cChar, cCharacters[mRandom.Next() % std::size(cCharacters)], 0, {}});
        if (const u32 key = cVirtualKeys[mRandom.Next() % std::size(cVirtualKeys)]; isDown()) {
            MainWindowProc({cKeyDown, key, 0, {}});
            MainWindowProc({cKeyUp, key, 0, {}});
        }
    } else if (choice < 52) {
        mWindow.SetCursorPosition({mRandom.NextRange(-1, size.mWidth), mRandom.NextRange(-1, size.mHeight)});
        mInput.MoveMouse(mRandom.NextRange(-200, 200), mRandom.NextRange(-200, 200));
    } else if (choice < 66) {
        // Ten of the fourteen values press button 0, the other four any of 0 to 3.
        const u32 button = choice < 62 ? 0 : mRandom.NextBelowOrEqual(3);
        mInput.SetMouseButton(button, true);
        mInput.SetMouseButton(button, isDown());
    } else if (choice < 70) {
        mInput.TurnWheel(mRandom.NextRange(-3, 3) * cWheelNotch);
    } else if (choice < 92) {
        const auto button = static_cast<u16>(1 << mRandom.NextBelowOrEqual(15));
        SetPadButton(button, true);
        SetPadButton(button, isDown());
    } else if (choice < 99) {
        // The buttons keep their state. Braces fix the order in which the random numbers are
        // drawn, from left to right.
        mPads[mPad] = {0,
                       mPads[mPad].mButtons,
                       static_cast<u8>(mRandom.Next()),
                       static_cast<u8>(mRandom.Next()),
                       getTilt(),
                       getTilt(),
                       getTilt(),
                       getTilt()};
        SendPad();
    } else {
        Disturb();
    }
    mPad = takenPad;
}

// A pad is unplugged, the window loses the focus, or it is resized.
void Hands::Disturb() {
    constexpr Size cSizes[] = {{640, 360}, {480, 360}, {840, 360}, {300, 400}};
    const u32 choice = mRandom.NextBelowOrEqual(2);
    if (choice == 0) {
        mInput.RemovePad(mPad);
    } else if (choice == 1) {
        mInput.SetActive(false);
        gpGameManager->PostWindowActivated(false);
        gpGameManager->RunInUpdate([&input = mInput] {
            input.SetActive(true);
            gpGameManager->PostWindowActivated(true);
        });
    } else if (mMayResize) {
        mWindow.RequestSize(cSizes[mRandom.Next() % std::size(cSizes)]);
    }
}

void Hands::LetGo() {
    mInput.SetActive(true);
    for (const u8 key : std::exchange(mHeldKeys, {}))
        mInput.SetKey(key, false);
    for (u32 button = 0; button < cNoButton; ++button)
        mInput.SetMouseButton(button, false);
    for (u32 pad = 0; pad < mNumPads; ++pad)
        mInput.SetPad(pad, mPads[pad] = {});
}

void Hands::SetKey(u8 scanCode, bool isDown) {
    if (std::ranges::count(cAvoidedKeys, scanCode) > 0)
        return;
    // Removed before it is added, so a key pressed twice stands in the list only once.
    std::erase(mHeldKeys, scanCode);
    if (isDown)
        mHeldKeys.push_back(scanCode);
    mInput.SetKey(scanCode, isDown);
}

void Hands::SetPadButton(u16 button, bool isDown) {
    u16& buttons = mPads[mPad].mButtons;
    buttons = static_cast<u16>(isDown ? buttons | button : buttons & ~button);
    SendPad();
}

// The whole pad is sent each time, so a change to one part must be made in mPads, which holds the
// rest.
void Hands::SendPad() {
    mInput.SetPad(mPad, mPads[mPad]);
}
