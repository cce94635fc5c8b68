/*
 * Feeds simulated hardware to the device manager and checks what the game then sees: input states,
 * event lists, the device used last, motion, sticks, rumble and cursor rules. Input set between
 * two calls of Frame becomes visible with the next one, so a test sets, calls Frame and then
 * reads. The last test plays random input twice, once recording and once playing back, and
 * compares the states frame by frame.
 */
#include "engine/messages/kzpost.h"
#include "engine/messages/kzsettingspayloads.h"
#include "tests/engine/deviceio/inputworld.h"
#include "tests/files.h"
#include "tests/reports.h"

#include <random>

using host::window::PadState;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using Devices = InputWorld;

// Each input is off in the first of four frames, on in the next two, and off again in the last.
TEST_F(Devices, GiveEveryInputItsStates) {
    using namespace host::window;
    // Pad 2 is used because a mix-up with the first pad would then show.
    const auto press = [this](bool isOn, u16 button) {
        mInput.SetPad(2, {.mButtons = static_cast<u16>(isOn ? button : 0)});
    };
    // The analog rows sit on both sides of a threshold. The trigger is off at 254 and on at 255,
    // and the left stick is off at 16000 and on at 22000. The right stick goes from rest to
    // -32768, the lowest value an i16 can hold.
    const struct {
        u32 mCode;
        std::function<void(bool)> mSet;
    } cCases[] = {
        {Keyboard_ESC, [&](bool isOn) { mInput.SetKey(1, isOn); }},
        {Keyboard_RALT, [&](bool isOn) { mInput.SetKey(184, isOn); }},
        {Mouse_MiddleButton, [&](bool isOn) { mInput.SetMouseButton(2, isOn); }},
        {XboxGamepad_A, [&](bool isOn) { press(isOn, cPadA); }},
        {XboxGamepad_DPadRight, [&](bool isOn) { press(isOn, cPadRight); }},
        {XboxGamepad_RightTrigger, [&](bool isOn) { mInput.SetPad(2, {.mRightTrigger = u8(254 + isOn)}); }},
        {XboxGamepad_LeftStickUp, [&](bool isOn) { mInput.SetPad(2, {.mLeftY = i16(16000 + isOn * 6000)}); }},
        {XboxGamepad_RightStickLeft, [&](bool isOn) { mInput.SetPad(2, {.mRightX = i16(isOn * -32768)}); }},
    };
    for (const auto& input : cCases) {
        // A pad input has one element for each pad, so index 2 belongs to the pad that the setters
        // change. Keys and mouse buttons have a single element.
        const KZInputElement& element = gpInputTable->GetElements(input.mCode).size() > 1
                                            ? gpInputTable->GetElements(input.mCode)[2]
                                            : gpInputTable->GetElements(input.mCode)[0];
        SCOPED_TRACE(element.mName);
        KZInputState states[4];
        for (u32 frame = 0; frame < 4; ++frame) {
            // The input is set before Frame, so the state read afterwards already includes it.
            // Frame 1 gives Pressed, frame 2 Held, and frame 3 Released.
            input.mSet(frame == 1 || frame == 2);
            Frame();
            states[frame] = element.GetState();
        }
        EXPECT_THAT(states, ElementsAre(KZInputState::Up, KZInputState::Pressed, KZInputState::Held,
                                        KZInputState::Released));
        Frame();
    }

    // A wheel has nothing to hold or let go: turning it down counts as Pressed for one frame and
    // goes straight back to Up.
    mInput.TurnWheel(-240);
    Frame();
    EXPECT_TRUE(gpInputTable->GetElements(Mouse_WheelDown)[0].WasPressed());
    EXPECT_EQ(gpInputTable->GetElements(Mouse_WheelUp)[0].GetState(), KZInputState::Up);
    Frame();
    EXPECT_EQ(gpInputTable->GetElements(Mouse_WheelDown)[0].GetState(), KZInputState::Up);
}

TEST_F(Devices, ListWhatChanged) {
    // Writes each event as code/device, where 16 is the keyboard, 32 the mouse and 2 the second
    // pad.
    const auto list = [](const KZArray<KZInputEvent>& inputs) {
        std::string text;
        for (const KZInputEvent& input : inputs)
            text += std::to_string(input.mInputCode) + "/" + std::to_string(input.mDevice) + " ";
        return text;
    };
    mInput.SetKey(30, true);
    // Press and release fall into the same frame, so neither may be lost: key 30 has to turn up in
    // both lists.
    mInput.SetKey(30, false);
    mInput.SetKey(240, true); // a key without an input element
    mInput.SetMouseButton(0, true);
    mInput.SetPad(1, {.mButtons = host::window::cPadStart});
    Frame();
    EXPECT_EQ(list(gpInputTable->GetPressedInputs()), "30/16 240/16 262/32 245/2 ");
    EXPECT_EQ(list(gpInputTable->GetReleasedInputs()), "30/16 ");
    // No user has been created here, so the pad press belongs to nobody and the value stays 0.
    EXPECT_EQ(gpDeviceManager->mLastInputDevice, 0);

    // An inactive window receives no input, and everything that was held counts as released.
    mInput.SetActive(false);
    mInput.MoveMouse(5, 5);
    Frame();
    EXPECT_EQ(gpDeviceManager->GetMouseState()->mDelta.mX, 0);
    EXPECT_EQ(gpInputTable->GetElements(Mouse_LeftButton)[0].GetState(), KZInputState::Up);
    mInput.SetActive(true);
    Frame();
    // The mouse button that was held when the window became inactive is reported in the first
    // frame after its return. Start on the pad, which the test never lets go, is not in the list.
    EXPECT_EQ(list(gpInputTable->GetReleasedInputs()), "262/32 ");
}

// The second user's pad must not change how the first one's clicks are understood.
TEST_F(Devices, TellWhatTheFirstUserUsedLast) {
    // The first user gets pads 1 and 3 (2 | 8), the second one pad 0.
    gpUserManager->CreateUser()->mDevices = cKeyboardDevice | cMouseDevice | 2 | 8;
    gpUserManager->CreateUser()->mDevices = 1;
    // Pad 0 is used firmly but belongs to the second user, so the value stays 0. Pad 3 belongs to
    // the first user, and a deflection of 10000 is enough to make it 2.
    const struct {
        u32 mPad;
        PadState mState;
        i32 mLastInputDevice;
    } cCases[] = {
        {0, {.mButtons = host::window::cPadA, .mLeftX = 32767}, 0},
        {1, {.mLeftX = 3000, .mLeftY = -2000}, 0}, // A resting stick trembles.
        {3, {.mLeftX = 10000}, 2},
    };
    for (const auto& step : cCases) {
        mInput.SetPad(step.mPad, step.mState);
        Frame();
        EXPECT_EQ(gpDeviceManager->mLastInputDevice, step.mLastInputDevice) << step.mPad;
    }
    // Pad 3 gives 10000 / 32767 = 0.305 and pad 1 gives 3000 / 32767 = 0.092. The stronger one
    // counts, not their sum of 0.397.
    EXPECT_NEAR(gpDeviceManager->GetStick(2 | 8, 0, 0.0f).x, 0.305f, 0.001f);

    // Losing the pads is enough to bring the value back to 0, without a new key press or mouse
    // move.
    gpUserManager->GetUser(0)->mDevices = cKeyboardDevice | cMouseDevice;
    Frame();
    EXPECT_EQ(gpDeviceManager->mLastInputDevice, 0);
}

TEST_F(Devices, MeasureMotionAndSticks) {
    gpUserManager->CreateUser();
    gpDeviceManager->mMouseSensitivity = 0.5f;
    mInput.MoveMouse(1, -4);
    mInput.MoveMouse(2, 0);
    mInput.TurnWheel(120);
    mInput.SetPad(0, {.mButtons = host::window::cPadUp | host::window::cPadRight,
                      .mLeftY = 16384,
                      .mRightX = 32767,
                      .mRightY = 32767});
    Frame();
    const KZMouseState::Motion& motion = gpDeviceManager->GetMouseState()->mDelta;
    // The two moves add up to (3, -4). Sensitivity 0.5 makes that 1.5 and -2, and the fraction is
    // dropped, which leaves 1 and -2. The wheel is scaled too: 120 becomes 60.
    EXPECT_THAT((std::array{motion.mX, motion.mY, motion.mWheel}), ElementsAre(1, -2, 60));
    const KZGamepadState* pad = gpDeviceManager->GetGamepadState(0);
    // What lies beyond the dead zone is stretched to the full range: (0.5 - 0.2) / (1 - 0.2) =
    // 0.375.
    EXPECT_NEAR(pad->GetStick(0, 0.2f).y, 0.375f, 0.001f);
    EXPECT_EQ(pad->GetStick(0, 0.6f), KZVector2());
    // Both axes are at their maximum, which would be a length of 1.41; the result is limited to 1.
    EXPECT_NEAR(pad->GetStick(1, 0.2f).Length(), 1.0f, 0.001f);
    // Up and right together are one direction, an eighth of a turn.
    EXPECT_EQ(pad->mDpad.mNow, 0.125f);
    EXPECT_EQ(gpDeviceManager->mLastInputDevice, 2);
    mInput.SetActive(false);
    Frame();
    // An inactive window hides the input of a pad but does not make the pad count as unplugged.
    EXPECT_EQ(gpDeviceManager->GetNumGamepads(), 1u);
    mInput.SetActive(true);

    // An absent pad does not return the values of another one.
    EXPECT_EQ(gpDeviceManager->GetGamepadState(1)->GetStick(1, 0.2f), KZVector2());
    EXPECT_THAT(ReportsOf([] { EXPECT_EQ(gpDeviceManager->GetGamepadState(4), nullptr); }),
                HasSubstr("Invalid game pad index: 4"));

    // The upper half of the number, 0x8000, drives the first motor and the lower half, 0xFFFF, the
    // second. A time of 0.15 lasts through two calls of Frame, and the third one stops both
    // motors.
    gpDeviceManager->GetGamepadHandler()->SetVibration(0, 0x8000FFFF, 0.15f);
    for (const host::window::Rumble expected : {host::window::Rumble{0x8000, 0xFFFF}, {0x8000, 0xFFFF}, {}}) {
        Frame();
        EXPECT_EQ(mInput.GetRumble(0), expected);
    }
}

// Each sender pushes its own rules for capturing and showing the cursor, and the newest entry
// applies. An entry belongs to its sender, so a pop can take it out from below others.
TEST_F(Devices, StackCursorRules) {
    constexpr RuntimeHandle cMission = 101, cPanel = 102, cMenu = 103;
    const auto push = [&](RuntimeHandle sender, bool capture, bool show) {
        KZMessageData_CursorParams payload;
        payload.mCursorParams.mCaptureMouse = capture;
        payload.mCursorParams.mShow = show;
        KZPost<MessageType::PushCursorParams>(sender, cSubscribers, payload);
    };
    const auto pop = [](RuntimeHandle sender) { KZPost<MessageType::PopCursorParams>(sender, cSubscribers); };
    const auto rules = [] {
        return std::pair<bool, bool>(gpDeviceManager->mCaptureMouse, gpDeviceManager->mShow);
    };
    push(cMission, true, false);
    EXPECT_EQ(rules(), std::pair(true, false));
    // A direct change must survive a push and a pop: once the panel has gone, mShow is true as set
    // here, not false as the mission had pushed it.
    gpDeviceManager->mShow = true; // as a camera does
    push(cPanel, false, false);
    EXPECT_EQ(rules(), std::pair(false, false));
    pop(cPanel);
    EXPECT_EQ(rules(), std::pair(true, true));

    // A screen may die after the next one has opened, and then removes only what it has pushed itself.
    push(cPanel, true, true);
    push(cMenu, false, false);
    pop(cMission);
    pop(cPanel);
    EXPECT_EQ(rules(), std::pair(false, false));
    // The panel's entry is already gone while the menu's remains, so a second pop is reported and
    // removes nothing. On an empty stack the report is a different one.
    EXPECT_THAT(ReportsOf([&] { pop(cPanel); }), HasSubstr("never pushed"));
    pop(cMenu);
    EXPECT_EQ(rules(), std::pair(false, true));
    EXPECT_THAT(ReportsOf([&] { pop(cMenu); }), HasSubstr("empty stack"));
    EXPECT_EQ(rules(), std::pair(false, true));
}

// Plays random input for a minute, and returns the states of all inputs in each frame.
std::vector<std::string> Play(const std::string& options, u32 seed) {
    // Makes the fixture usable as a plain object outside a test, which takes an empty TestBody and
    // access to its protected members. It lives as long as the call of Play, so the first run
    // deletes its recorder before the second one starts.
    struct Run : InputWorld {
        using InputWorld::Frame;
        explicit Run(const char* text) : InputWorld(text) {}
        using InputWorld::mInput;
        using InputWorld::mWindow;
        void TestBody() override {}
    } run(options.c_str());

    std::mt19937 random(seed);
    const auto act = [&] {
        // One random number decides the whole act: bit 0 is on or off, bits 8 to 10 choose the
        // act, and the upper 16 bits are the value. For example, 0x02580301 gives act 3 with value
        // 600, which removes pad 600 & 3 = 0.
        const u32 what = static_cast<u32>(random());
        const bool isOn = what & 1;
        const u32 value = what >> 16;
        // Values 4 to 7 fall to the default, so about half of the acts are keys.
        switch (what >> 8 & 7) {
            case 0:
                return run.mInput.SetMouseButton(value & 3, isOn);
            case 1:
                run.mWindow->SetCursorPosition({static_cast<i32>(value), 5});
                return run.mInput.MoveMouse(static_cast<i32>(value & 31), -3);
            case 2:
                return run.mInput.SetPad(
                    value & 3, {.mButtons = static_cast<u16>(what), .mLeftX = static_cast<i16>(value)});
            case 3:
                // Changing the window's activity is kept rare: 600 of 65536 values, or about 0.9 %
                // of these acts.
                return value < 600 ? run.mInput.SetActive(isOn) : run.mInput.RemovePad(value & 3);
            default:
                return run.mInput.SetKey(static_cast<u8>(value), isOn);
        }
    };
    run.mInput.SetActive(true);
    std::vector<std::string> frames(3600);
    for (std::string& states : frames) {
        for (u32 i = 0; i < 10; ++i)
            act();
        run.Frame();
        for (u32 code = 0; code < cNumInputCodes; ++code) {
            for (const KZInputElement& element : gpInputTable->GetElements(code))
                states += static_cast<char>('0' + static_cast<u32>(element.GetState()));
        }
        for (const KZInputEvent& input : gpInputTable->GetPressedInputs())
            states += " " + std::to_string(input.mInputCode);
        states += " " + std::to_string(gpDeviceManager->GetMouseState()->mDelta.mX);
        states += " " + std::to_string(gpDeviceManager->GetCursorState().mX);
        // Comes once in each frame, after the states have been read, so that recording and
        // playback advance in step.
        gpInputRecorder->Update();
    }
    return frames;
}

// The second run has another seed, so its own random input differs, and equal states must come
// from the recording.
TEST(Recording, PlaysBackTheSameStates) {
    const TemporaryFolder folder;
    const std::string file = folder / "devices.recording";
    const auto recorded = Play("-record " + file, 1);
    const auto played = Play("-playback " + file, 2);
    for (u32 frame = 0; frame < recorded.size(); ++frame)
        ASSERT_EQ(played[frame], recorded[frame]) << frame;
    // Guards against a comparison that proves nothing because the states never change.
    EXPECT_NE(recorded.front(), recorded.back());
}

} // namespace
