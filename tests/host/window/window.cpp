/*
 * Opens real windows on an X11 display and checks the messages they hand out, the size and place
 * they take, and how the program gets on without a display, with signals and with message boxes.
 * The fixture's helpers handle a window's messages, gather them in one list and wait until a
 * condition holds. Other programs, raw X11 calls and second threads play the parts of the window
 * manager and the user. Several tests change DISPLAY, which holds for the whole process.
 */
#include "host/window/messagebox.h"
#include "host/window/signalsendatonce.h"
#include "tests/display.h"
#include "tests/host/window/messages.h"

#include <gmock/gmock.h> // before X11, which makes macros of common words

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>

#include <array>
#include <csignal>
#include <cstdlib>
#include <functional>
#include <thread>

// The address sanitizer calls this. The display's libraries do not free all of their memory.
extern "C" const char* __asan_default_options() {
    return "detect_leaks=0";
}

namespace {

using namespace host::window;
using testing::ElementsAre;
using testing::HasSubstr;

// These tests have their own display.
class Windows : public testing::Test {
protected:
    static void SetUpTestSuite() { ASSERT_TRUE(OpenTestDisplay("1600x900")); }

    // Xlib has a global type named Window too, so the class needs its full name here.
    static std::unique_ptr<host::window::Window> Open(const Settings& settings) {
        std::string error;
        std::unique_ptr<host::window::Window> window = host::window::Window::Open(settings, &error);
        EXPECT_TRUE(window) << error;
        window->Show();
        return window;
    }

    // Searches the whole list, so a message that an earlier call collected counts as well. A test
    // that wants a new one must clear the list first. The text has to match too: without the last
    // argument, only a message with an empty text will do.
    bool Receives(host::window::Window& window, u32 id, u64 wParam = 0, const std::string& text = "") {
        return HandleMessagesUntil(window, &mMessages, [&] {
            return std::ranges::any_of(mMessages, [&](const Message& message) {
                return message.mId == id && message.mWParam == wParam && message.mText == text;
            });
        });
    }
    // The messages handled during the wait stay in the list, so a test can ask for cSize
    // afterwards.
    bool Reaches(host::window::Window& window, Size size) {
        return HandleMessagesUntil(window, &mMessages, [&] { return window.GetSize() == size; });
    }

    static SDL_SysWMinfo GetX11(const host::window::Window& window) {
        SDL_SysWMinfo info;
        // SDL reads the version from the structure before it fills in the rest, so it must be set
        // first.
        SDL_VERSION(&info.version);
        SDL_GetWindowWMInfo(window.GetSDLWindow(), &info);
        return info;
    }
    static std::string GetId(const host::window::Window& window) {
        return std::to_string(GetX11(window).info.x11.window);
    }

    // The list starts empty in each test, because the test framework makes a new fixture object
    // for each.
    std::vector<Message> mMessages;
};

TEST_F(Windows, TellWhatHappensToThem) {
    const auto window = Open({.mTitle = "Vorlune 2 -test", .mSize = {800, 600}});
    EXPECT_EQ(window->GetSize(), (Size{800, 600}));
    EXPECT_EQ(window->GetDesktopSize(), (Size{1600, 900}));
    EXPECT_TRUE(Receives(*window, cActivate, 1));

    const std::string id = GetId(*window);
    // Another program sets the property, and the window must pass its value on as the text of a
    // message.
    ASSERT_EQ(
        std::system(
            ("xprop -id " + id + " -f VORLUNE_BUILD_TOWER 8s -set VORLUNE_BUILD_TOWER '1,2,3 Gun'").c_str()),
        0);
    EXPECT_TRUE(Receives(*window, cBuildTower, 0, "1,2,3 Gun"));

    // Otherwise a cSize from before the request would satisfy the check below.
    mMessages.clear();
    window->RequestSize({640, 480});
    EXPECT_TRUE(Reaches(*window, {640, 480}));
    EXPECT_TRUE(Receives(*window, cSize));

    // This is what a window manager sends for the close button.
    const SDL_SysWMinfo info = GetX11(*window);
    XEvent event = {};
    event.xclient.type = ClientMessage;
    event.xclient.window = info.info.x11.window;
    event.xclient.message_type = XInternAtom(info.info.x11.display, "WM_PROTOCOLS", False);
    event.xclient.format = 32;
    // With format 32 the data is an array of longs, and for WM_PROTOCOLS the first of them names
    // the protocol.
    event.xclient.data.l[0] =
        static_cast<long>(XInternAtom(info.info.x11.display, "WM_DELETE_WINDOW", False));
    XSendEvent(info.info.x11.display, info.info.x11.window, False, NoEventMask, &event);
    // XSendEvent only puts the request into Xlib's buffer. The flush sends it to the server.
    XFlush(info.info.x11.display);
    EXPECT_TRUE(Receives(*window, cDestroy));
    EXPECT_EQ(std::ranges::count(mMessages, cQuit, &Message::mId), 0); // The program may stay open.
}

// The size that was asked for gives way in both cases: the desktop makes it 1600 by 900, and the
// parent 500 by 400.
TEST_F(Windows, FillTheDesktopOrAnotherWindow) {
    EXPECT_EQ(Open({.mTitle = "full", .mSize = {800, 600}, .mIsFullDesktop = true})->GetSize(),
              (Size{1600, 900}));
    const auto outer = Open({.mTitle = "outer", .mSize = {500, 400}});
    const auto inner =
        Open({.mTitle = "inner", .mSize = {800, 600}, .mParent = GetX11(*outer).info.x11.window});
    EXPECT_TRUE(Reaches(*inner, {500, 400}));
    std::string error;
    EXPECT_FALSE(
        host::window::Window::Open({.mTitle = "test", .mSize = {800, 600}, .mParent = 12345}, &error));
    EXPECT_THAT(error, HasSubstr("does not exist"));
}

TEST_F(Windows, ComeBackFromTheFullDesktop) {
    // Asks the server rather than SDL. The position is relative to the parent window, which is the
    // whole desktop as long as no window manager puts a frame around the window.
    const auto getPlace = [](const host::window::Window& window) {
        const SDL_SysWMinfo info = GetX11(window);
        XWindowAttributes place;
        XGetWindowAttributes(info.info.x11.display, info.info.x11.window, &place);
        return std::array{place.x, place.y, place.width, place.height};
    };
    const auto window =
        Open({.mTitle = "small", .mSize = {960, 540}, .mX = 100, .mY = 50, .mIsPlaced = true});
    window->ToggleFullDesktop();
    window->ToggleFullDesktop();
    EXPECT_THAT(getPlace(*window), ElementsAre(100, 50, 960, 540));

    if (IsSdl3())
        return; // It leaves the full desktop only with a window manager.
    // A window that was never smaller gets the size that was asked for, as far as it fits with a frame around it.
    const auto full = Open({.mTitle = "full", .mSize = {1600, 900}, .mIsFullDesktop = true});
    full->ToggleFullDesktop();
    // Both numbers are 85 percent of the desktop: 1600 * 0.85 = 1360 and 900 * 0.85 = 765.
    // Centred, that leaves (1600 - 1360) / 2 = 120 on the left and (900 - 765) / 2 = 67.5, cut to
    // 67, at the top.
    EXPECT_THAT(getPlace(*full), ElementsAre(120, 67, 1360, 765));
    EXPECT_THAT(getPlace(*Open({.mTitle = "large", .mSize = {1600, 900}})), ElementsAre(120, 67, 1360, 765));
}

// Desktops also maximise a large window when it opens.
TEST_F(Windows, AskForTheFullDesktopOnlyWhenThePlayerMaximisesThem) {
    std::string error;
    // The fixture's Open would show the window at once, but here the state has to be set before
    // Show.
    const auto window = host::window::Window::Open({.mTitle = "test", .mSize = {800, 600}}, &error);
    const SDL_SysWMinfo info = GetX11(*window);
    // Writes the state property as a window manager would. With a count of 0 the property becomes
    // empty, which clears both states.
    const auto setMaximised = [&](bool isMaximised) {
        Display* display = info.info.x11.display;
        const Atom states[] = {XInternAtom(display, "_NET_WM_STATE_MAXIMIZED_VERT", False),
                               XInternAtom(display, "_NET_WM_STATE_MAXIMIZED_HORZ", False)};
        XChangeProperty(display, info.info.x11.window, XInternAtom(display, "_NET_WM_STATE", False), XA_ATOM,
                        32, PropModeReplace, reinterpret_cast<const unsigned char*>(states),
                        isMaximised ? 2 : 0);
    };
    const auto isMaximised = [&] {
        return (SDL_GetWindowFlags(window->GetSDLWindow()) & SDL_WINDOW_MAXIMIZED) != 0;
    };
    setMaximised(true);
    window->Show();
    // Once SDL knows of the state, a cSysCommand would have had its chance to arrive, so the count
    // of 0 means something.
    EXPECT_TRUE(HandleMessagesUntil(*window, &mMessages, isMaximised));
    EXPECT_EQ(std::ranges::count(mMessages, cSysCommand, &Message::mId), 0);
    setMaximised(false);
    // The window must be seen to leave the state, or setting it again would be no change. The
    // second time it is already shown, so it counts as the player's doing.
    EXPECT_TRUE(HandleMessagesUntil(*window, &mMessages, std::not_fn(isMaximised)));
    setMaximised(true);
    EXPECT_TRUE(Receives(*window, cSysCommand, cMaximize));
}

TEST_F(Windows, MayCloseRightAfterAWait) {
    const auto window = Open({.mTitle = "short", .mSize = {100, 100}});
    // Until the window has gone, the server does not read the message that SDL sends to end the wait.
    XGrabServer(GetX11(*window).info.x11.display);
    // Ends the wait after 100 ms, long before its limit of 10 seconds. The thread is declared
    // after the window and is therefore joined before the window closes.
    const std::jthread waker([] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        SDL_Event event = {.type = SDL_USEREVENT};
        SDL_PushEvent(&event);
    });
    // Takes out the messages from opening, so that the wait begins with none pending.
    for (Message message; window->NextMessage(&message);) {
    }
    window->Wait(10'000);
}

TEST_F(Windows, AreNotNeeded) {
    // Kept so that the tests after this one find their display again.
    const std::string display = getenv("DISPLAY");
    // A display that is named but cannot be reached is an error. With no DISPLAY at all, as
    // further below, the window opens without one.
    setenv("DISPLAY", ":9999", 1);
    std::string error;
    EXPECT_FALSE(host::window::Window::Open({.mTitle = "test", .mSize = {800, 600}}, &error));
    EXPECT_THAT(error, HasSubstr("Check the variable DISPLAY"));

    unsetenv("DISPLAY");
    const auto window = Open({.mTitle = "test", .mSize = {800, 600}});
    window->RequestSize({640, 480});
    EXPECT_TRUE(Reaches(*window, {640, 480}));
    // Nothing activates a window without a display, so the change of size is all it reports.
    ASSERT_EQ(mMessages.size(), 1u);
    EXPECT_EQ(mMessages[0].mId, cSize);
    setenv("DISPLAY", display.c_str(), 1);
}

TEST(Signals, AskTheProgramToEndUnlessTheUserIsAsked) {
    unsetenv("DISPLAY");
    std::string error;
    const auto window = host::window::Window::Open({}, &error);
    // A handler runs before raise returns, so the message must be there without waiting. Only the
    // first message in the queue is looked at.
    const auto isHeard = [&](int signal) {
        std::raise(signal);
        Message message;
        return window->NextMessage(&message) && message.mId == cQuit;
    };
    EndOnSignals();
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        EXPECT_TRUE(isHeard(signal)) << signal;
        // This runs in a child process, because the signal has to kill it. While the
        // SignalsEndAtOnce object lives, the signal must not become a cQuit message.
        EXPECT_EXIT(
            {
                const SignalsEndAtOnce signals;
                std::raise(signal);
            },
            testing::KilledBySignal(signal), "");
    }

    // By default SIGPIPE would end the process. Getting past this line shows that it does not, and
    // the result that it is not taken for a wish to quit.
    EXPECT_FALSE(isHeard(SIGPIPE));

    // This is what nohup does.
    std::signal(SIGHUP, SIG_IGN);
    // The second call must leave a signal alone that was being ignored.
    EndOnSignals();
    EXPECT_FALSE(isHeard(SIGHUP));
    const SignalsEndAtOnce signals;
    // The check is that the process survives: an ignored signal stays ignored even while the
    // others end the program at once.
    std::raise(SIGHUP);
}

// The user answers each question with Yes.
TEST_F(Windows, AreNotNeededForAQuestion) {
    const auto ask = [] { return ShowMessageBox("Question", "Go on?", Buttons::YesNoCancel); };
    // Asks on a second thread while this one calls the given function again and again. Yielding
    // stands for a main thread that takes no part, and ServeMessageBoxes for one that helps. The
    // answer is written before the atomic flag, so it is complete when the loop ends.
    const auto askOnThread = [&](const std::function<void()>& wait) {
        std::atomic<bool> isAnswered = false;
        Answer answer = Answer::Ok;
        std::jthread thread([&] {
            answer = ask();
            isAnswered = true;
        });
        while (!isAnswered)
            wait();
        return answer;
    };
    // The five rounds match the five questions below. A round without a question would search for
    // its box forever, and the test would hang when it joins this thread. Each round also waits
    // until its box has gone, or the next could find the same one again.
    const std::jthread user([] {
        for (u32 i = 0; i < 5; ++i)
            EXPECT_EQ(
                std::system(
                    "until box=$(xdotool search --onlyvisible --name '^Question$'); do sleep 0.05; done\n"
                    "xdotool windowfocus --sync $box key shift+Tab Return\n"
                    "while xwininfo -id $box >/dev/null 2>&1; do sleep 0.05; done"),
                0);
    });
    EXPECT_EQ(ask(), Answer::Yes);
    EXPECT_EQ(askOnThread(&std::this_thread::yield), Answer::Yes);
    {
        const auto window = Open({.mTitle = "Test", .mSize = {800, 600}});
        EXPECT_EQ(ask(), Answer::Yes);
        // From here to EndService, the main thread has to keep calling ServeMessageBoxes while
        // another thread asks.
        BeginService();
        EXPECT_EQ(askOnThread(&ServeMessageBoxes), Answer::Yes);
        EndService();
    }
    EXPECT_EQ(askOnThread(&std::this_thread::yield), Answer::Yes);
}

// A missing display and an unreachable one must give the same answer, and neither may leave the
// caller waiting.
TEST(MessageBoxes, AreAnsweredWithNoIfNobodySeesThem) {
    unsetenv("DISPLAY");
    EXPECT_EQ(ShowMessageBox("Test", "Debug?", Buttons::YesNoCancel), Answer::No);
    setenv("DISPLAY", ":9999", 1);
    EXPECT_EQ(ShowMessageBox("Test", "Debug?", Buttons::YesNoCancel), Answer::No);
}

} // namespace
