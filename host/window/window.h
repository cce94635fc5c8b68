#pragma once

// The program's single window. It reports events as messages with Win32 message numbers. Without a display,
// there is still an invisible window, whose only messages come from its owner and from signals.
//
// Use everything here only on the main thread, unless a comment says otherwise.

#include "host/window/cursor.h"
#include "host/window/icon.h"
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
    cDestroy = 0x0002, // the user closes the window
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
    i32 mX = 0; // the client area's position if mIsPlaced; otherwise the window is centred
    i32 mY = 0;
    bool mIsPlaced = false;
    bool mIsFullDesktop = false; // borderless and as large as the desktop
    u64 mParent = 0;             // an X11 window in which to embed this one
};

// Returns false if the program runs unseen. This is thread-safe.
bool HasDisplay();

// From now on, SIGTERM, SIGINT and SIGHUP are delivered as the window message cQuit, and SIGPIPE does nothing.
void EndOnSignals();

class Window {
public:
    // Returns null and sets `error` if there is a display but the window cannot be created. The window stays
    // hidden until Show.
    static std::unique_ptr<Window> Open(const Settings& settings, std::string* error);
    ~Window();

    // Gets the next message, and returns false if there is none. It also carries out other threads' requests
    // and shows their message boxes.
    bool NextMessage(Message* out);
    // Sleeps until an event arrives or the time has passed.
    void Wait(u32 milliseconds);

    void Show();
    void Hide();
    void SetIcon(const Icon& icon);
    Size GetSize() const { return mSize; }          // the client area's size; thread-safe
    Point GetPosition() const { return mPosition; } // the client area's position; thread-safe
    Size GetDesktopSize() const;
    // The size changes during a later NextMessage. This is thread-safe.
    void RequestSize(Size size) { mRequestedSize = size; }
    // Switches between a borderless window that covers the desktop and the window as it was before.
    void ToggleFullDesktop();

    // Returns the state of the keys, mouse and gamepads, which the messages do not carry.
    Input& GetInput() { return mInput; }
    Cursor& GetCursor() { return mCursor; }
    const Cursor& GetCursor() const { return mCursor; }
    // Returns the position from the top left of the client area, or (-1, -1) if the cursor is outside it.
    // This is thread-safe.
    Point GetCursorPosition() const;
    // Sets the position for a scripted player, which has no display to move the cursor. This is thread-safe.
    void SetCursorPosition(Point position) { mCursorPosition = position; }

    // Tells whether a text field is open. This is thread-safe.
    void SetTyping(bool isTyping) { mIsTyping = isTyping; }

    // Returns null if there is no display.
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
    std::atomic<Size> mRequestedSize = Size(); // 0 x 0 means no request
    Size mFirstWindowedSize; // for a window that started as large as the desktop; afterwards 0 x 0
    std::deque<Message> mMessages;
    Input mInput;
    Pads mPads{&mInput};
    Cursor mCursor;
    std::atomic<Point> mCursorPosition = Point{-1, -1};
    std::atomic<bool> mIsTyping = false;
};

} // namespace host::window
