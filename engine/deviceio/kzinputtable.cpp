#include "engine/deviceio/kzinputtable.h"

#include "engine/deviceio/kzdevicemanager.h"

#include <bit>

KZInputTable* gpInputTable = nullptr;

namespace {

constexpr f32 cStickPushed = 0.5f;

struct Names {
    const char* mName;
    const char* mShortName;
};
constexpr Names cNames[] = {
#define KZ_KEY(name) {"Keyboard_" #name, #name},
#define KZ_INPUT(name, shortName) {#name, shortName},
#include "engine/deviceio/kzinputcodes.inc"
};

bool IsPushed(KZInputKind direction, const KZVector2& stick) {
    switch (direction) {
        case KZInputKind::StickUp:
            return stick.y > cStickPushed;
        case KZInputKind::StickDown:
            return stick.y < -cStickPushed;
        case KZInputKind::StickLeft:
            return stick.x < -cStickPushed;
        case KZInputKind::StickRight:
            return stick.x > cStickPushed;
        default:
            return false;
    }
}

KZInputState GetState(bool isDown, bool wasDown) {
    if (isDown)
        return wasDown ? KZInputState::Held : KZInputState::Pressed;
    return wasDown ? KZInputState::Released : KZInputState::Up;
}

KZInputState GetKeyState(const KZInputElement& key) {
    const KZKeyboardState* keyboard = gpDeviceManager->GetKeyboardState();
    if (!keyboard || !keyboard->mIsValid || keyboard->mIsTyped[key.mDeviceIndex])
        return KZInputState::Up;
    const bool isDown = keyboard->mKeys[key.mDeviceIndex];
    return GetState(isDown, isDown != keyboard->mChanged[key.mDeviceIndex]);
}

KZInputState GetMouseState(const KZInputElement& element) {
    const KZMouseState* mouse = gpDeviceManager->GetMouseState();
    if (!mouse || !mouse->mIsValid)
        return KZInputState::Up;
    if (element.mKind == KZInputKind::WheelDown)
        return GetState(mouse->mDelta.mWheel < 0, false);
    if (element.mKind == KZInputKind::WheelUp)
        return GetState(mouse->mDelta.mWheel > 0, false);
    const bool isDown = mouse->mButtons[element.mDeviceIndex];
    return GetState(isDown, isDown != mouse->mChanged[element.mDeviceIndex]);
}

const KZGamepadState* GetPad(const KZInputElement& element) {
    return gpDeviceManager->GetGamepadState(static_cast<u32>(std::countr_zero(element.mDevice)));
}

KZInputState GetGamepadState(const KZInputElement& element) {
    const KZGamepadState* pad = GetPad(element);
    if (!pad)
        return KZInputState::Up;
    if (element.mKind != KZInputKind::Button)
        return GetState(IsPushed(element.mKind, pad->GetStick(element.mDeviceIndex, cStickDeadZone)),
                        IsPushed(element.mKind, pad->GetPreviousStick(element.mDeviceIndex, cStickDeadZone)));
    const auto& button = pad->mButtons[element.mDeviceIndex];
    return GetState(button.mNow == 1.0f, button.mBefore == 1.0f);
}

bool IsSame(const char* a, const KZString& b) {
    return KZStrCmp(a, b.GetUtf8Ptr(), true) == 0;
}

} // namespace

KZInputState KZInputElement::GetState() const {
    switch (mDevice) {
        case cKeyboardDevice:
            return GetKeyState(*this);
        case cMouseDevice:
            return GetMouseState(*this);
        default:
            return GetGamepadState(*this);
    }
}

bool KZInputElement::IsDown() const {
    const KZInputState state = GetState();
    return state == KZInputState::Held || state == KZInputState::Pressed;
}

KZVector2 KZInputElement::GetStickValue() const {
    const KZGamepadState* pad = GetPad(*this);
    return pad ? pad->GetStick(mDeviceIndex, cStickDeadZone) : KZVector2();
}

KZInputTable::KZInputTable() {
    const auto add = [&](u32 code, KZInputKind kind, u32 device, u32 deviceIndex) {
        mElements[code].push_back(
            {kind, device, deviceIndex, code, cNames[code].mName, cNames[code].mShortName});
    };
    for (u32 code = 0; code < XboxGamepad_A; ++code)
        add(code, KZInputKind::Button, cKeyboardDevice, code);
    for (u32 pad = 0; pad < cNumGamepads; ++pad) {
        for (u32 code = XboxGamepad_A; code < XboxGamepad_LeftStickUp; ++code)
            add(code, KZInputKind::Button, 1u << pad, code - XboxGamepad_A);
        for (u32 stick = 0; stick < KZGamepadState::cNumSticks; ++stick) {
            const u32 code = XboxGamepad_LeftStickUp + stick * 4;
            add(code, KZInputKind::StickUp, 1u << pad, stick);
            add(code + 1, KZInputKind::StickDown, 1u << pad, stick);
            add(code + 2, KZInputKind::StickLeft, 1u << pad, stick);
            add(code + 3, KZInputKind::StickRight, 1u << pad, stick);
        }
    }
    for (u32 button = 0; button < 3; ++button)
        add(Mouse_LeftButton + button, KZInputKind::Button, cMouseDevice, button);
    add(Mouse_WheelDown, KZInputKind::WheelDown, cMouseDevice, 0);
    add(Mouse_WheelUp, KZInputKind::WheelUp, cMouseDevice, 0);
}

std::span<const KZInputElement> KZInputTable::GetElements(u32 inputCode) const {
    return inputCode < cNumInputCodes ? mElements[inputCode] : std::span<const KZInputElement>();
}

const KZInputElement* KZInputTable::FindElementByName(const KZString& name) const {
    for (const KZArray<KZInputElement>& elements : mElements) {
        if (IsSame(elements[0].mName, name))
            return &elements[0];
    }
    return nullptr;
}

const KZInputElement* KZInputTable::FindStickByName(const KZString& name) const {
    for (const KZInputElement& stick : mSticks) {
        if (IsSame(stick.mName, name) || IsSame(stick.mShortName, name))
            return &stick;
    }
    return nullptr;
}

KZArray<KZInputEvent> KZInputTable::GetInputs(KZInputState state) const {
    KZArray<KZInputEvent> inputs;
    for (const KZKeyboardEvent& event : gpDeviceManager->GetKeyboardEvents()) {
        if (event.mIsDown == (state == KZInputState::Pressed))
            inputs.push_back({event.mScanCode, cKeyboardDevice});
    }
    const auto collect = [&](u32 firstCode, u32 endCode) {
        for (u32 code = firstCode; code < endCode; ++code) {
            for (const KZInputElement& element : mElements[code]) {
                if (element.GetState() == state)
                    inputs.push_back({code, element.mDevice});
            }
        }
    };
    collect(Mouse_LeftButton, cNumInputCodes);
    collect(XboxGamepad_A, Mouse_LeftButton);
    return inputs;
}
