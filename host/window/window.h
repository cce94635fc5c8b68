#pragma once

// The program's one window and what happens to it, told in messages with the numbers of Win32. Without a
// display there is a window too, but nobody sees it and only its owner and the signals of the system have
// anything to say.
//
// Everything here belongs to the main thread, except where it says otherwise.

#include "host/window/cursor.h"
#include "host/window/pads.h"

#include <atomic>
#include <deque>
#include <memory>
#include <string>

struct SDL_KeyboardEvent;
struct SDL_MouseButtonEvent;
struct SDL_WindowEvent;

namespace host::window {

enum MessageId : u32 {
    cDestroy = 0x0002,
    cMove = 0x0003,
    cSize = 0x0005,
    cActivate = 0x0006, // wParam: 1 or 0
    cQuit = 0x0012,     // the system asks the program to end
    cKeyDown = 0x0100,  // wParam: virtual key; lParam: scan code and flags, see key.h
    cKeyUp = 0x0101,
    cChar = 0x0102, // wParam: one unit of UTF-16
    cSysKeyDown = 0x0104,
    cSysKeyUp = 0x0105,
    cSysCommand = 0x0112, // wParam: cMaximize
    cLeftButtonDown = 0x0201,
    cRightButtonDown = 0x0204,
    cBuildTower = 0x8001, // text: "x,y,z name", from another program
    cUpgradeTower = 0x8002,
};
constexpr u64 cMaximize = 0xF030;

struct Message {
    u32 mId = 0;
    u64 mWParam = 0;
    i64 mLParam = 0;
    std::string mText;
};

struct Size {
    i32 mWidth = 0;
    i32 mHeight = 0;

    bool operator==(const Size&) const = default;
};

struct Point {
    i32 mX = 0;
    i32 mY = 0;
};

struct Settings {
    std::string mTitle;
    Size mSize;
    i32 mX = 0; // of the area inside the frame; used with mIsPlaced, otherwise the window is centred
    i32 mY = 0;
    bool mIsPlaced = false;
    bool mIsFullDesktop = false; // without a frame, as large as the desktop
    u64 mParent = 0;             // an X11 window to live in and fill
};

// From now on the signals that ask the program to end (SIGTERM, SIGINT) become the window's cQuit.
void EndOnSignals();

class Window {
public:
    // Null, and the reason, when there is a display but no window to be had on it. The window shows with
    // Show.
    static std::unique_ptr<Window> Open(const Settings& settings, std::string* error);
    ~Window();

    // The next thing that happened, if any. Along the way it does what other threads have asked of the
    // window, and shows their message boxes.
    bool NextMessage(Message* out);
    // Sleeps until something happens, but no longer than that.
    void Wait(u32 milliseconds);

    void Show();
    void Hide();
    // A square of 0xAARRGGBB pixels, the top row first.
    void SetIcon(const u32* pixels, i32 side);
    Size GetSize() const { return mSize; }          // inside the frame; from any thread
    Point GetPosition() const { return mPosition; } // of the inside, on the desktop; from any thread
    Size GetDesktopSize() const;
    // Happens with one of the next messages; from any thread.
    void RequestSize(Size size) { mRequestedSize = size; }
    // Between the whole desktop without a frame and 1280 x 720 in its corner.
    void ToggleFullDesktop();

    // What the messages do not tell: states of keys, mouse and pads.
    Input& GetInput() { return mInput; }
    Cursor& GetCursor() { return mCursor; }
    // Inside the frame, from its upper left corner; (-1, -1) while the cursor is elsewhere. From any thread.
    Point GetCursorPosition() const;
    // For a scripted player, who has no display that would move the cursor. From any thread.
    void SetCursorPosition(Point position) { mCursorPosition = position; }

    // Null without a display.
    SDL_Window* GetSDLWindow() const { return mpWindow; }

private:
    Window() = default;
    void SetSize(Size size);
    void UpdateSize();
    void Post(u32 id, u64 wParam = 0);
    void Translate(const SDL_Event& event);
    void TranslateWindowEvent(const SDL_WindowEvent& event);
    void TranslateKey(const SDL_KeyboardEvent& event);
    void TranslateButton(const SDL_MouseButtonEvent& event);
    void TranslateText(const char* text);

    SDL_Window* mpWindow = nullptr;
    std::atomic<Size> mSize = Size();
    std::atomic<Point> mPosition = Point();
    std::atomic<Size> mRequestedSize = Size(); // 0 x 0 for none
    std::deque<Message> mMessages;
    Input mInput;
    Pads mPads{&mInput};
    Cursor mCursor;
    std::atomic<Point> mCursorPosition = Point{-1, -1};
};

} // namespace host::window
