/*
 * Checks how named bindings answer for the keys, buttons and sticks behind them. The tests change
 * the simulated devices, call Frame once so that the game reads them, and then ask the global
 * binding table. Device arguments are bit masks: pad n is 1 << n, beside the bits for keyboard and
 * mouse.
 */
#include "tests/engine/deviceio/inputworld.h"
#include "tests/reports.h"

using testing::HasSubstr;
using testing::Not;

namespace {

using Bindings = InputWorld;

// Starts the same world with a developer option, which brings in bindings such as ToggleHUD that a
// normal start hides.
struct DeveloperBindings : InputWorld {
    DeveloperBindings() : InputWorld("-dev 1") {}
};

TEST_F(Bindings, AnswerByDevice) {
    mInput.SetKey(Keyboard_ESC, true);
    Frame();
    EXPECT_TRUE(gpInputBindingTable->WasPressed(KZBindingId::Pause));
    EXPECT_TRUE(gpInputBindingTable->WasPressed(KZBindingId::Cancel));
    EXPECT_TRUE(gpInputBindingTable->IsDown(KZBindingId::Pause, cKeyboardDevice));
    // Mask 1 is the first pad, so a key held on the keyboard must not count.
    EXPECT_FALSE(gpInputBindingTable->IsDown(KZBindingId::Pause, 1));

    mInput.SetKey(Keyboard_ESC, false);
    mInput.SetPad(3, {.mButtons = host::window::cPadStart, .mRightX = 32767});
    mInput.SetPad(0, {.mRightX = 32767});
    Frame();
    EXPECT_TRUE(gpInputBindingTable->WasReleased(KZBindingId::Pause));
    // Pad 3 has the bit 1 << 3 = 8.
    EXPECT_TRUE(gpInputBindingTable->WasPressed(KZBindingId::Pause, 8));
    EXPECT_FALSE(gpInputBindingTable->WasPressed(KZBindingId::Pause, 1 | cKeyboardDevice));
    // Two pads push the stick fully right, yet the result stays 1 and not 2.
    EXPECT_NEAR(gpInputBindingTable->GetAxisValue(KZAxisBindingId::CameraRot).x, 1.0f, 0.001f);
    EXPECT_EQ(gpInputBindingTable->GetAxisValue(KZAxisBindingId::CameraPan), KZVector2());
}

TEST_F(Bindings, HideWhatDevelopersUse) {
    mInput.SetKey(Keyboard_F1, true);
    Frame();
    EXPECT_FALSE(gpInputBindingTable->IsDown(KZBindingId::ToggleHUD));
    EXPECT_EQ(gpInputBindingTable->FindBinding("ToggleHUD"), nullptr);
    EXPECT_EQ(gpInputBindingTable->FindBinding(""), nullptr);
}

TEST_F(DeveloperBindings, Exist) {
    mInput.SetKey(Keyboard_F1, true);
    Frame();
    EXPECT_TRUE(gpInputBindingTable->IsDown(KZBindingId::ToggleHUD));
    EXPECT_EQ(gpInputBindingTable->FindBinding("ToggleHUD")->mId, KZBindingId::ToggleHUD);
}

TEST_F(Bindings, TakeFurtherInputsByName) {
    const auto add = [](const char* binding, const char* input) {
        return ReportsOf([&] { gpInputBindingTable->AddInputToBinding(binding, input); });
    };
    // The lower case matters: input names are found whatever their case, while the binding name
    // "pause" below is not.
    add("Pause", "keyboard_pause");
    EXPECT_TRUE(gpInputBindingTable->IsButtonInBinding(Keyboard_PAUSE, KZBindingId::Pause));
    EXPECT_THAT(add("CameraRot", "LStick"), Not(HasSubstr("Could not")));
    EXPECT_THAT(add("pause", "Keyboard_A"), HasSubstr("Could not find binding [pause]"));
    EXPECT_THAT(add("Pause", "Keyboard_"), HasSubstr("Could not find button named [Keyboard_]"));
    // CameraRot is an axis binding, so it looks for a stick and refuses a key.
    EXPECT_THAT(add("CameraRot", "Keyboard_A"), HasSubstr("Could not find stick named [Keyboard_A]"));

    // An input that the binding already has is not added again.
    const size_t count = gpInputBindingTable->FindBinding("Pause")->mInputs.size();
    add("Pause", "XboxGamepad_Start");
    EXPECT_EQ(gpInputBindingTable->FindBinding("Pause")->mInputs.size(), count);
}

} // namespace
