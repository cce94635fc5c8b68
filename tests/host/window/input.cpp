// Tests a real window on its own display. xdotool and virtual gamepads simulate the player.

#include "host/window/messagebox.h"
#include "tests/display.h"
#include "tests/host/window/messages.h"
#include "tests/host/window/virtualpad.h"

#include <SDL2/SDL.h>
#include <gmock/gmock.h>

#include <cstdlib>
#include <cstring>
#include <thread>

using namespace host::window;
using testing::ElementsAre;

namespace {

constexpr u8 cKeyA = 30;
constexpr u8 cKeyW = 17;

class WindowInput : public testing::Test {
protected:
    static void SetUpTestSuite() {
        ASSERT_TRUE(OpenTestDisplay("1280x720"));
        std::string error;
        sWindow = Window::Open({.mTitle = "Test", .mSize = {640, 480}}, &error).release();
        ASSERT_TRUE(sWindow) << error;
        sWindow->Show();
    }
    static void TearDownTestSuite() { delete sWindow; }

    void SetUp() override {
        ASSERT_TRUE(sWindow);
        Do("xdotool mousemove 640 360");
        ASSERT_TRUE(WaitUntil([&] { return Look() && sWindow->GetCursorPosition().mX == 320; }));
        for (u32 i = 0; i < 8; ++i) // discard what the previous test has left
            Look();
        mMessages.clear();
        mEvents.clear();
    }

    static void Do(const std::string& command) { EXPECT_EQ(std::system(command.c_str()), 0) << command; }

    bool WaitUntil(const std::function<bool()>& condition) {
        return HandleMessagesUntil(*sWindow, &mMessages, condition);
    }

    // Reads the devices, as the game does once per frame.
    bool Look() {
        std::vector<KeyEvent> events;
        const bool isRead = sWindow->GetInput().ReadKeys(mKeys, &events);
        mEvents.insert(mEvents.end(), events.begin(), events.end());
        MouseState mouse;
        sWindow->GetInput().ReadMouse(&mouse);
        mMotion = {mMotion.mX + mouse.mX, mMotion.mY + mouse.mY};
        return isRead;
    }

    static Window* sWindow;
    std::vector<Message> mMessages;
    u8 mKeys[cNumKeys] = {};
    std::vector<KeyEvent> mEvents;
    Point mMotion;
};

Window* WindowInput::sWindow = nullptr;

TEST_F(WindowInput, KnowsKeyboardLayouts) {
    struct Case {
        const char* mLayout;
        const char* mKeys;
        u8 mScanCode;
        u8 mVirtualKey;
        u16 mCharacter;
    };
    constexpr Case cCases[] = {
        {"us", "a", cKeyA, 'A', 'a'},
        {"de", "z", 21, 'Z', 'z'},
        {"fr", "q", cKeyA, 'Q', 'q'},
        {"fr", "comma", 50, 0xBC, ','},
        {"fr", "eacute", 3, '2', 0xE9},
        {"fr", "dead_circumflex e", 18, 'E', 0xEA},
        {"ru", "Cyrillic_ef", cKeyA, 'A', 0x444},
    };
    sWindow->SetTyping(true);
    for (const Case& key : cCases) {
        SCOPED_TRACE(std::string(key.mLayout) + " " + key.mKeys);
        Do(std::string("setxkbmap ") + key.mLayout + " && xdotool key " + key.mKeys);
        const auto isCharacter = [&](const Message& message) {
            return message.mId == cChar && message.mWParam == key.mCharacter;
        };
        EXPECT_TRUE(WaitUntil([&] { return std::ranges::any_of(mMessages, isCharacter); }));
        const auto isKey = [&](const Message& message) {
            return message.mId == cKeyDown && message.mWParam == key.mVirtualKey &&
                   (message.mLParam >> 16 & 0xFF) == key.mScanCode;
        };
        const bool isComposed = std::strchr(key.mKeys, ' ');
        EXPECT_TRUE(std::ranges::any_of(mMessages, isKey) || (isComposed && IsSdl3()));
        mMessages.clear();
    }
    // A dead key that opens a text field does not join the first letter there.
    sWindow->SetTyping(false);
    Do("setxkbmap de && xdotool key dead_circumflex");
    const auto isLetter = [](const Message& message) { return message.mId == cChar; };
    const auto isRelease = [](const Message& message) { return message.mId == cKeyUp; };
    EXPECT_TRUE(WaitUntil([&] { return std::ranges::any_of(mMessages, isRelease); }));
    EXPECT_FALSE(SDL_IsTextInputActive()) << "an input method would take the keys";
    sWindow->SetTyping(true);
    Do("xdotool key h");
    EXPECT_TRUE(WaitUntil([&] { return std::ranges::any_of(mMessages, isLetter); }));
    EXPECT_EQ(std::ranges::find_if(mMessages, isLetter)->mWParam, u64{'h'});
    Do("setxkbmap us");
}

TEST_F(WindowInput, SeesKeysThatAreFasterThanAFrame) {
    Do("xdotool key a");
    ASSERT_TRUE(WaitUntil([&] { return mMessages.size() >= 3; }));
    Look();
    EXPECT_THAT(mEvents, ElementsAre(KeyEvent{cKeyA, true}, KeyEvent{cKeyA, false}));
    EXPECT_TRUE(mKeys[cKeyA]);
    Look();
    EXPECT_FALSE(mKeys[cKeyA]);
    Look();
    EXPECT_FALSE(mKeys[cKeyA]);

    // A thousand events in quick succession arrive exactly once each.
    std::string text;
    for (u32 i = 0; i < 50; ++i)
        text += "asdfghjkl;"; // these keys have consecutive scan codes
    mEvents.clear();
    Do("xdotool type --delay 1 '" + text + "' &");
    EXPECT_TRUE(WaitUntil([&] { return Look() && mEvents.size() >= 1000; }));
    for (u32 i = 0; i < mEvents.size(); ++i)
        ASSERT_EQ(mEvents[i], (KeyEvent{static_cast<u8>(cKeyA + i / 2 % 10), i % 2 == 0})) << i;
    EXPECT_EQ(mEvents.size(), 1000u);
}

// Alt and Enter ask for a full screen or a window, and press nothing in the game.
TEST_F(WindowInput, AsksForAFullScreen) {
    Do("xdotool key alt+Return");
    const auto isAsked = [](const Message& message) {
        return message.mId == cSysCommand && message.mWParam == cMaximize;
    };
    EXPECT_TRUE(WaitUntil([&] { return std::ranges::any_of(mMessages, isAsked); }));
    Look();
    constexpr u8 cKeyReturn = 28;
    EXPECT_THAT(mEvents, testing::Not(testing::Contains(KeyEvent{cKeyReturn, true})));
}

// A held key repeats for text fields. It counts as released when the window loses the focus.
TEST_F(WindowInput, LetsGoWithTheFocus) {
    Do("xdotool keydown w");
    const auto isRepeat = [](const Message& message) {
        return message.mId == cKeyDown && message.mLParam >> 30 & 1;
    };
    EXPECT_TRUE(WaitUntil([&] { return std::ranges::any_of(mMessages, isRepeat); }));
    EXPECT_TRUE(Look());
    EXPECT_TRUE(mKeys[cKeyW]);
    EXPECT_THAT(mEvents, ElementsAre(KeyEvent{cKeyW, true}));

    EXPECT_FALSE(SDL_IsScreenSaverEnabled()) << "it would come while the player uses a gamepad";
    Do("eval $(xdotool mousemove 1 1 getmouselocation --shell) && xdotool windowfocus $WINDOW");
    const auto mayScreenSleep = [] { return SDL_PumpEvents(), SDL_IsScreenSaverEnabled() == SDL_TRUE; };
    EXPECT_TRUE(::WaitUntil(mayScreenSleep)) << "also while a message box keeps the events waiting";
    EXPECT_TRUE(WaitUntil([&] { return !Look(); }));
    EXPECT_THAT(mEvents, ElementsAre(KeyEvent{cKeyW, true}, KeyEvent{cKeyW, false}));
    Do("xdotool keyup w search --name Test windowfocus");
    EXPECT_TRUE(WaitUntil([&] { return Look(); }));
    EXPECT_FALSE(mKeys[cKeyW]);
    EXPECT_FALSE(SDL_IsScreenSaverEnabled());
}

// The player clicks on the window beside the box, and then answers.
TEST_F(WindowInput, IgnoresClicksDuringAMessageBox) {
    std::thread player([] {
        Do("until box=$(xwininfo -root -children | grep -o '0x[^ ]* \"Question'); do sleep 0.05; done\n"
           "xdotool mousemove 330 130 click 1 windowfocus --sync ${box% *} key Return");
    });
    EXPECT_EQ(ShowMessageBox("Question", "Go on?", Buttons::YesNoCancel), Answer::No);
    player.join();
    Do("xdotool search --name Test windowfocus key a");
    const auto isAbout = [](u32 id) { return [=](const Message& message) { return message.mId == id; }; };
    EXPECT_TRUE(WaitUntil([&] { return std::ranges::any_of(mMessages, isAbout(cKeyUp)); }));
    EXPECT_TRUE(std::ranges::none_of(mMessages, isAbout(cLeftButtonDown)));
}

TEST_F(WindowInput, KeepsTheCursor) {
    const auto moveBy = [&](const char* way, i32 x, i32 y) {
        mMotion = {};
        Do(std::string("xdotool mousemove_relative -- ") + way);
        EXPECT_TRUE(WaitUntil([&] { return Look() && mMotion.mX == x && mMotion.mY == y; }))
            << mMotion.mX << " " << mMotion.mY;
    };
    const auto isAt = [](i32 x, i32 y) {
        return sWindow->GetCursorPosition().mX == x && sWindow->GetCursorPosition().mY == y;
    };
    Cursor& cursor = sWindow->GetCursor();
    moveBy("10 -5", 10, -5);
    EXPECT_TRUE(isAt(330, 235));

    // While the mouse is captured, the screen's edges do not stop it. Capturing and releasing it cause no motion.
    cursor.Capture(true);
    moveBy("3000 7", 3000, 7);
    EXPECT_TRUE(isAt(320, 240));
    cursor.Capture(false);
    moveBy("1 1", 1, 1);
    EXPECT_TRUE(isAt(321, 241));

    cursor.ClipToWindow();
    moveBy("-900 0", -321, 0);
    cursor.ClipToRect({400, 200, 500, 300}); // in desktop coordinates; in the window it starts at (80, 80)
    EXPECT_TRUE(WaitUntil([&] { return isAt(130, 130); }));
    Look();
    moveBy("900 900", 49, 49);
    cursor.Unclip();
    Do("xdotool mousemove 1 1");
    EXPECT_TRUE(WaitUntil([&] { return isAt(-1, -1); }));
}

TEST_F(WindowInput, LetsPadsComeAndGo) {
    const auto isThere = [](u32 pad) {
        PadState state;
        return sWindow->GetInput().ReadPad(pad, &state);
    };
    auto first = std::make_unique<VirtualPad>();
    EXPECT_TRUE(WaitUntil([&] { return isThere(0); }));
    VirtualPad second;
    EXPECT_TRUE(WaitUntil([&] { return isThere(1); }));

    second.Press(SDL_CONTROLLER_BUTTON_A, true);
    second.Press(SDL_CONTROLLER_BUTTON_A, false);
    second.Move(SDL_CONTROLLER_AXIS_LEFTY, -32768);
    second.Move(SDL_CONTROLLER_AXIS_TRIGGERRIGHT, 32767);
    PadState state;
    EXPECT_TRUE(WaitUntil([&] { return sWindow->GetInput().ReadPad(1, &state) && state.mRightTrigger; }));
    EXPECT_EQ(state, (PadState{.mButtons = cPadA, .mRightTrigger = 255, .mLeftY = 32767}));
    sWindow->GetInput().ReadPad(1, &state);
    EXPECT_EQ(state.mButtons, 0);

    // The second pad keeps its index, and the next new pad gets the free one.
    first.reset();
    EXPECT_TRUE(WaitUntil([&] { return !isThere(0); }));
    EXPECT_TRUE(isThere(1));
    VirtualPad third;
    EXPECT_TRUE(WaitUntil([&] { return isThere(0); }));
}

} // namespace
