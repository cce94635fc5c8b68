#include "host/window/window.h"

#include "host/window/messagebox.h"
#include "tests/display.h"

#include <gmock/gmock.h> // before X11, which makes macros of common words

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <X11/Xlib.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <vector>

// The address sanitizer calls this. The display's libraries do not free all of their memory.
extern "C" const char* __asan_default_options() {
    return "detect_leaks=0";
}

namespace {

using namespace host::window;
using testing::HasSubstr;
using testing::IsSupersetOf;

// These tests have their own display.
class Windows : public testing::Test {
protected:
    static void SetUpTestSuite() { ASSERT_TRUE(OpenTestDisplay("1600x900")); }

    static std::unique_ptr<host::window::Window> Open(const Settings& settings) {
        std::string error;
        std::unique_ptr<host::window::Window> window = host::window::Window::Open(settings, &error);
        EXPECT_TRUE(window) << error;
        window->Show();
        return window;
    }

    // Returns the messages up to the first quiet moment, each as "id wParam text".
    static std::vector<std::string> Listen(host::window::Window& window) {
        // A busy X server may need more time than that to process the requests.
        if (getenv("DISPLAY"))
            XSync(GetX11(window).info.x11.display, False);
        std::vector<std::string> messages;
        for (int quietTurns = 0; quietTurns < 20; ++quietTurns) {
            Message message;
            while (window.NextMessage(&message)) {
                messages.push_back(Note(message.mId, message.mWParam, message.mText));
                quietTurns = 0;
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return messages;
    }
    static std::string Note(u32 id, u64 wParam = 0, const std::string& text = "") {
        char note[64];
        std::snprintf(note, sizeof note, "%x %llx %s", id, static_cast<unsigned long long>(wParam),
                      text.c_str());
        return note;
    }

    static SDL_SysWMinfo GetX11(const host::window::Window& window) {
        SDL_SysWMinfo info;
        SDL_VERSION(&info.version);
        SDL_GetWindowWMInfo(window.GetSDLWindow(), &info);
        return info;
    }
    static std::string GetId(const host::window::Window& window) {
        return std::to_string(GetX11(window).info.x11.window);
    }
};

TEST_F(Windows, TellWhatHappensToThem) {
    const auto window = Open({.mTitle = "Vorlune 2 -test", .mSize = {800, 600}});
    EXPECT_EQ(window->GetSize(), (Size{800, 600}));
    EXPECT_EQ(window->GetDesktopSize(), (Size{1600, 900}));
    EXPECT_THAT(Listen(*window), IsSupersetOf({Note(cActivate, 1)}));

    const std::string id = GetId(*window);
    ASSERT_EQ(
        std::system(
            ("xprop -id " + id + " -f VORLUNE_BUILD_TOWER 8s -set VORLUNE_BUILD_TOWER '1,2,3 Gun'").c_str()),
        0);
    EXPECT_THAT(Listen(*window), IsSupersetOf({Note(cBuildTower, 0, "1,2,3 Gun")}));

    window->RequestSize({640, 480});
    EXPECT_THAT(Listen(*window), IsSupersetOf({Note(cSize)}));
    EXPECT_EQ(window->GetSize(), (Size{640, 480}));

    // This is what a window manager sends for the close button.
    const SDL_SysWMinfo info = GetX11(*window);
    XEvent event = {};
    event.xclient.type = ClientMessage;
    event.xclient.window = info.info.x11.window;
    event.xclient.message_type = XInternAtom(info.info.x11.display, "WM_PROTOCOLS", False);
    event.xclient.format = 32;
    event.xclient.data.l[0] =
        static_cast<long>(XInternAtom(info.info.x11.display, "WM_DELETE_WINDOW", False));
    XSendEvent(info.info.x11.display, info.info.x11.window, False, NoEventMask, &event);
    XFlush(info.info.x11.display);
    EXPECT_THAT(Listen(*window), IsSupersetOf({Note(cDestroy)}));
}

TEST_F(Windows, FillTheDesktopOrAnotherWindow) {
    EXPECT_EQ(Open({.mTitle = "full", .mSize = {800, 600}, .mIsFullDesktop = true})->GetSize(),
              (Size{1600, 900}));
    const auto outer = Open({.mTitle = "outer", .mSize = {500, 400}});
    const auto inner =
        Open({.mTitle = "inner", .mSize = {800, 600}, .mParent = GetX11(*outer).info.x11.window});
    Listen(*inner);
    EXPECT_EQ(inner->GetSize(), (Size{500, 400}));
    std::string error;
    EXPECT_FALSE(
        host::window::Window::Open({.mTitle = "test", .mSize = {800, 600}, .mParent = 12345}, &error));
    EXPECT_THAT(error, HasSubstr("does not exist"));
}

TEST_F(Windows, AreNotNeeded) {
    const std::string display = getenv("DISPLAY");
    setenv("DISPLAY", ":9999", 1);
    std::string error;
    EXPECT_FALSE(host::window::Window::Open({.mTitle = "test", .mSize = {800, 600}}, &error));
    EXPECT_THAT(error, HasSubstr("Check the variable DISPLAY"));

    unsetenv("DISPLAY");
    const auto window = Open({.mTitle = "test", .mSize = {800, 600}});
    window->RequestSize({640, 480});
    EXPECT_THAT(Listen(*window), testing::ElementsAre(Note(cSize)));
    EXPECT_EQ(window->GetSize(), (Size{640, 480}));
    setenv("DISPLAY", display.c_str(), 1);
}

TEST(MessageBoxes, AnswerEveryThread) {
    const auto ask = [] {
        Answer answer = Answer::Ok;
        std::thread([&] { answer = ShowMessageBox("Test", "Debug?", Buttons::YesNoCancel); }).join();
        return answer;
    };
    unsetenv("DISPLAY");
    EXPECT_EQ(ask(), Answer::No); // no thread serves message boxes
    BeginService();
    std::atomic<bool> isAnswered = false;
    std::thread thread([&] {
        EXPECT_EQ(ShowMessageBox("Test", "Debug?", Buttons::YesNoCancel), Answer::No);
        isAnswered = true;
    });
    while (!isAnswered)
        ServeMessageBoxes();
    thread.join();
    EndService();
    EXPECT_EQ(ask(), Answer::No);
}

} // namespace
